import { Misc } from '../core/misc';
import type { BaseToken } from './base-token';

/** What becomes of a token's object when its key store is loaded again: no login may outlive it. */

/** Enrollments wait for the web service, and for the user at the PIN window. */
const LONGEST_WORK_MS = 30_000;
const POLL_MS = 50;

/** Gives the work on these tokens the time to end, before they are closed under it. */
export async function waitForWork(tokens: readonly BaseToken[]): Promise<void> {
  const end = Date.now() + LONGEST_WORK_MS;
  while (tokens.some(isWorking) && Date.now() < end) await Misc.sleep(POLL_MS);
}

/**
 * Chooses the object that stands for a token from now on, and closes the other one's session. An earlier object
 * stays, with its login, when the token only moved to another slot or when work on it is under way.
 */
export function chooseToken<T extends BaseToken>(fresh: T, earlier: T | undefined): T {
  const isKept =
    earlier !== undefined && (earlier.id !== fresh.id || isWorking(earlier)) && hasSession(earlier);
  if (!isKept) return fresh;
  fresh.release(true);
  earlier.id = fresh.id;
  earlier.slot = fresh.slot;
  return earlier;
}

/** Also whoever only waits for a turn counts. */
export function isWorking(token: BaseToken): boolean {
  return token.lock.isBusy();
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
