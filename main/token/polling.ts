import { KeyStoreIds, UserType } from '../../common/enums';
import type { TokenEvent } from '../../common/token-message';
import { CKF } from '../../platform/cryptoki/constants';
import { isBusy } from '../../platform/cryptoki/running-calls';
import type { KeyStore } from '../core/key-store';
import { Logger } from '../core/logger';
import { Misc } from '../core/misc';
import type { SlotCollection } from '../pkcs11/slot-collection';
import type { BaseToken } from './base-token';
import { tokensOf } from './key-store-loading';
import type { HWModule } from './modules/hw-module';
import { hasLoginEnded, reopen } from './ops/login';
import { isMadeByYubico } from './ops/yubikey-slots';
import { hasSession, isWorking } from './replace-token';
import { hasLeft } from './same-card';
import { tokenHooks } from './token-hooks';
import type { TokenManager } from './token-manager';
import { tokenOfSlot } from './token-of-slot';

/** What changes with time: removable tokens come and go, and login sessions run out. */

const log = Logger.getLogger('TokenManager');

export interface CheckResult {
  update: boolean;
  tokens: TokenEvent[];
}

const toResult = (tokens: TokenEvent[]): CheckResult => ({ update: tokens.length > 0, tokens });

/** One pass of the job. With the dashboard open, one message a pass is enough. */
export async function periodic(manager: TokenManager): Promise<void> {
  const start = performance.now();
  const changes = await manager.checkRemovableTokens();
  if (changes.update) {
    tokenHooks.renewPending().catch((error) => log.error(`periodic():renewPending: ${error}`));
  }
  if (changes.update && tokenHooks.isDashboardOpen()) {
    log.info('periodic():updateTokens');
    const message = '. You may view the changes to your dashboard by clicking the refresh icon.';
    await tokenHooks.sendToWindows({
      type: 'Token',
      event: 'RemovableTokens',
      message,
      tokens: changes.tokens,
    });
  } else {
    const { update, tokens } = await manager.checkLoginSessions();
    if (update && tokenHooks.isDashboardOpen()) {
      log.info('periodic():updateTokens');
      const message = ' due to no operations for token.';
      await tokenHooks.sendToWindows({ type: 'Token', event: 'LoginSessions', message, tokens });
    }
  }
  log.silly(`periodic():elapsed = ${(performance.now() - start).toFixed(2)} (ms)`);
}

export async function checkRemovableTokens(manager: TokenManager): Promise<CheckResult> {
  const events: TokenEvent[] = [];
  for (const keyStore of manager.getKeyStores()) {
    if (!keyStore.enable || !keyStore.removable) continue;
    try {
      events.push(...(await checkKeyStore(manager, keyStore)));
    } catch (error) {
      log.error(`checkRemovableTokens():${keyStore.id}:Caught Exception = ${error}`);
    }
  }
  return toResult(events);
}

async function checkKeyStore(manager: TokenManager, keyStore: KeyStore): Promise<TokenEvent[]> {
  const { id, availableSlots } = keyStore;
  const module = manager.modules.get(id);
  if (!module) {
    if (!manager.moduleNotFoundWarned.includes(id)) {
      log.warn(`checkRemovableTokens():Module not found for ${id}`);
      manager.moduleNotFoundWarned.push(id);
    }
    return [];
  }
  if (!module.isInitialized) {
    log.info(`checkRemovableTokens():${id}:The module is not initialised`);
    return [];
  }
  // It would answer only after the call that runs, and hold up everything until then.
  if (isBusy(module.lib)) return [];
  const slots = module.getSlots(true);
  const held = manager.findTokenByKeyStoreId(id);
  if (slots.length !== availableSlots) manager.triedAgain.delete(id);
  if (slots.length < availableSlots) {
    log.info(`checkRemovableTokens():${id}:Removed slot from ${availableSlots} to ${slots.length}`);
    return removeSlots(manager, keyStore, slots);
  }
  if (slots.length > availableSlots) {
    log.info(`checkRemovableTokens():${id}:Inserted slot from ${availableSlots} to ${slots.length}`);
    return insertSlots(manager, keyStore, slots);
  }
  held.forEach(endLeftSession);
  const lost = held.filter((token) => token.status === 'ACTIVE' && !hasSession(token));
  if (lost.length > 0) return replaceTokens(manager, keyStore, slots, lost);
  if (!manager.triedAgain.has(id) && isTokenMissing(manager, module, slots)) {
    return tryAgain(manager, keyStore, held);
  }
  return updateSlots(manager, slots);
}

/** Yubico's library keeps the session of a device whose place another one takes, and goes on showing what lay there. */
function endLeftSession(token: BaseToken): void {
  if (!isMadeByYubico(token.slotInfo) || !hasSession(token) || !hasLeft(token)) return;
  token.crypto?.slot.closeAll();
  // The next session gets its handle.
  token.crypto?.forgetSession();
}

/** Whether one of the slots has a token that could be used and isn't among those of the program. */
function isTokenMissing(manager: TokenManager, module: HWModule, slots: SlotCollection): boolean {
  const held = tokensOf(manager, module.keyStore.id);
  return [...slots].some((slot) => {
    const isInitialized = (tokenOfSlot(slot).tokenInfo.flags & CKF.TOKEN_INITIALIZED) !== 0;
    return isInitialized && module.isServed(slot) && !held.some(({ handle }) => handle.equals(slot.handle));
  });
}

/** A token may be busy when it has just been plugged in, and then its load fails. Once more must do. */
async function tryAgain(
  manager: TokenManager,
  keyStore: KeyStore,
  held: readonly BaseToken[],
): Promise<TokenEvent[]> {
  manager.triedAgain.add(keyStore.id);
  await manager.load(keyStore);
  const found = manager.findTokenByKeyStoreId(keyStore.id).filter((token) => !held.includes(token));
  return found.map(({ label }) => ({ tokenLabel: label, event: 'inserted' }));
}

/** `lost` were pulled out between two passes, and put back or exchanged for others. */
async function replaceTokens(
  manager: TokenManager,
  keyStore: KeyStore,
  slots: SlotCollection,
  lost: BaseToken[],
): Promise<TokenEvent[]> {
  return collect('replaceTokens', async (events) => {
    const present = [...slots].map((slot) => tokenOfSlot(slot));
    const held = manager.findTokenByKeyStoreId(keyStore.id);
    const isAmong = (tokens: BaseToken[], hash: string) => tokens.some((token) => token.hash === hash);
    await manager.load(keyStore);
    for (const { label, hash } of lost) {
      events.push({ tokenLabel: label, event: isAmong(present, hash) ? 'update' : 'removed' });
    }
    for (const { label, hash } of present) {
      if (!isAmong(held, hash)) events.push({ tokenLabel: label, event: 'inserted' });
    }
  });
}

async function updateSlots(manager: TokenManager, slots: SlotCollection): Promise<TokenEvent[]> {
  return collect('updateSlots', async (events) => {
    for (const slot of slots) {
      const fresh = tokenOfSlot(slot);
      const token = manager.getTokenByHash(fresh.hash);
      // One that waits for its initialisation has a name of the program's own.
      if (token?.status !== 'ACTIVE' || !checkUpdateToken(token, fresh)) {
        log.debug('updateSlots():No Updates');
        continue;
      }
      token.slotInfo.update(fresh.slotInfo);
      token.tokenInfo.update();
      events.push({ tokenLabel: fresh.tokenInfo.label, event: 'update' });
    }
  });
}

/** All tokens that came together are loaded at once, and the first of them is reported. */
async function insertSlots(
  manager: TokenManager,
  keyStore: KeyStore,
  slots: SlotCollection,
): Promise<TokenEvent[]> {
  return collect('insertSlots', async (events) => {
    for (const slot of slots) {
      const { hash, tokenInfo } = tokenOfSlot(slot);
      const held = manager.findTokenByKeyStoreId(keyStore.id);
      if (held.some((token) => token.removable && token.hash === hash)) continue;
      await manager.load(keyStore);
      events.push({ tokenLabel: tokenInfo.label, event: 'inserted' });
    }
    // It looks like one that is there already. Only a load takes the new count.
    if (events.length === 0) await manager.load(keyStore);
  });
}

async function removeSlots(
  manager: TokenManager,
  keyStore: KeyStore,
  slots: SlotCollection,
): Promise<TokenEvent[]> {
  return collect('removeSlots', async (events) => {
    const present = [...slots].map((slot) => tokenOfSlot(slot).hash);
    const held = manager.findTokenByKeyStoreId(keyStore.id);
    const missing = held.filter(({ removable, hash }) => removable && !present.includes(hash));
    // Also when it was none of ours: only a load takes the new count.
    await manager.load(keyStore);
    for (const { label } of missing) {
      log.info(`removeSlots():Removed Token ${label}`);
      events.push({ tokenLabel: label, event: 'removed' });
    }
  });
}

/** The events found until all is done or something fails. */
async function collect(name: string, work: (events: TokenEvent[]) => Promise<void>): Promise<TokenEvent[]> {
  const events: TokenEvent[] = [];
  try {
    await work(events);
  } catch (error) {
    log.error(`${name}():Caught Exception = ${error}`);
  }
  log.debug(`${name}():events = ${JSON.stringify(events)}`);
  return events;
}

/** Whether they differ. */
function checkUpdateToken(token: BaseToken, fresh: BaseToken): boolean {
  return !(token.slotInfo.compare(fresh.slotInfo) && token.tokenInfo.compare(fresh.tokenInfo));
}

/** A token with work under way is left to the next pass: waiting for it would keep the others waiting. */
export async function checkLoginSessions(manager: TokenManager): Promise<CheckResult> {
  const events: TokenEvent[] = [];
  const now = Date.now();
  for (const token of manager.tokens.values()) {
    const { loginSessionValidity, loginUser, tokenInfo } = token;
    // A clock that was set back must not prolong it.
    const latest = now + loginSessionValidity * 1000;
    const loginSessionExpiration = Math.min(token.loginSessionExpiration, latest);
    token.loginSessionExpiration = loginSessionExpiration;
    const isNeeded = token.loginHolders > 0 || isWorking(token);
    if (loginSessionExpiration === 0 || isNeeded) continue;
    if (loginSessionExpiration >= now && (isBusy(token.lib) || !hasLoginEnded(token))) continue;
    log.info(`checkLoginSessions():${token.id}:The session of ${UserType[loginUser]} has run out`);
    const { success } = await token.logout(loginUser);
    if (success && loginSessionValidity > 0) events.push({ tokenLabel: tokenInfo.label, event: 'update' });
  }
  return toResult(events);
}

export function extendLoginSessions(manager: TokenManager): void {
  const now = Date.now();
  for (const token of manager.tokens.values()) {
    if (token.loginSessionExpiration <= now) continue;
    token.loginSessionExpiration = now + token.loginSessionValidity * 1000;
    log.debug(`extendLoginSessions():${token.id}`);
  }
}

/**
 * Ends the logins and opens fresh sessions, then looks for tokens and libraries that didn't answer before. What fails on
 * one token keeps no other from it.
 */
export async function refresh(manager: TokenManager): Promise<void> {
  const failures: unknown[] = [];
  for (const token of manager.tokens.values()) {
    const { id, status } = token;
    log.info(`refresh():${id}:status = ${status}`);
    const isOfSystem = [KeyStoreIds.MACOS, KeyStoreIds.WINOS].some((each) => id.includes(each));
    if (status !== 'ACTIVE' || isOfSystem) continue;
    log.debug(`refresh():${JSON.stringify(token.info)}`);
    await reopen(token).catch((error) => {
      log.error(`refresh():${id}:${Misc.getErrMsg(error)}`);
      failures.push(error);
    });
  }
  for (const keyStore of manager.getKeyStores()) {
    if (!keyStore.enable) continue;
    await complete(manager, keyStore).catch((error) => log.error(`refresh():${keyStore.id}:${error}`));
  }
  if (failures.length > 0) throw failures[0];
}

async function complete(manager: TokenManager, keyStore: KeyStore): Promise<void> {
  const module = manager.modules.get(keyStore.id);
  if (!module) await manager.reload(keyStore);
  else if (!module.isInitialized || isTokenMissing(manager, module, module.getSlots(true))) {
    await manager.load(keyStore);
  }
}
