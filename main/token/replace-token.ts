import { Logger } from '../core/logger';
import { waitUntil } from '../core/wait-until';
import type { BaseToken } from './base-token';

/** What becomes of a token's object when its key store is loaded again: no login may outlive it. */

const log = Logger.getLogger('TokenManager');

/** Enrollments wait for the user at the PIN window. */
const PATIENCE = { limitMs: 30_000, pollMs: 50 };

/** Gives the work on these tokens the time to end, before they are closed under it. */
export async function waitForWork(tokens: readonly BaseToken[]): Promise<void> {
  await waitUntil(() => !tokens.some(isWorking), PATIENCE);
}

/** Also whoever only waits for a turn counts. */
export function isWorking(token: BaseToken): boolean {
  return token.lock.isBusy();
}

/**
 * Chooses the object that stands for a token from now on. An enrollment holds the object from the new key to the
 * issued certificate, so the earlier one stays, with its login, as long as its token does.
 */
export function chooseToken<T extends BaseToken>(fresh: T, earlier: T | undefined): T {
  if (!earlier?.crypto || earlier.status !== 'ACTIVE') return fresh;
  if (earlier.hash !== fresh.hash || !earlier.handle.equals(fresh.handle)) return fresh;
  const { loginUser } = fresh;
  try {
    if (!hasSession(earlier)) {
      // The library has ended the login with the session.
      Object.assign(earlier, { loginUser, loginSessionExpiration: 0 });
      earlier.crypto.open(fresh.readWrite);
    }
  } catch (error) {
    log.error(`chooseToken():${earlier.id}:${error}`);
    return fresh;
  }
  fresh.release(true);
  const { id, slot, label, slotInfo, tokenInfo, pinQuality, keyStorePolicy } = fresh;
  return Object.assign(earlier, { id, slot, label, slotInfo, tokenInfo, pinQuality, keyStorePolicy });
}

/**
 * Libraries give the handle of a session that has ended to the next one. Whoever still held it would take another
 * token's session for its own, log it out and close it.
 */
export function forgetLostSessions(earlier: readonly BaseToken[], fresh: readonly BaseToken[]): void {
  const taken = fresh.filter(hasSession).map(({ crypto }) => crypto!.session.handle);
  for (const token of earlier) {
    const isLost = !hasSession(token) || taken.some((handle) => handle.equals(token.crypto!.session.handle));
    if (isLost) token.crypto?.forgetSession();
  }
}

/** A library ends the sessions of a token that is pulled out, and its login with them. */
export function hasSession(token: BaseToken): boolean {
  try {
    token.crypto?.session.getInfo();
    return token.crypto !== undefined;
  } catch {
    return false;
  }
}
