import { setImmediate } from 'node:timers/promises';
import type { Configuration, KeyStoreSetting } from '../../common/configuration';
import { KeyStoreIds } from '../../common/enums';
import { waitForCalls } from '../../platform/cryptoki/running-calls';
import { ConfigManager, getConfig } from '../core/config/config-manager';
import { KeyStore } from '../core/key-store';
import { Logger } from '../core/logger';
import { Misc } from '../core/misc';
import type { BaseToken } from './base-token';
import { DeviceToken } from './kinds/device-token';
import { ModuleFactory } from './modules/module-factory';
import { chooseToken, forgetLostSessions, hasSession, waitForWork } from './replace-token';
import { tokenHooks } from './token-hooks';
import type { TokenRegistry } from './token-registry';

/** How key stores come into the registry, change and leave. The token manager runs one of these at a time. */

const log = Logger.getLogger('TokenManager');

/** The settings have no entry for the TPM: it is switched on and off with the Windows store. */
export async function loadKeyStores(
  registry: TokenRegistry,
  { keystores }: Pick<Configuration, 'keystores'>,
): Promise<void> {
  const { WINOS, TPM } = KeyStoreIds;
  const windows = keystores.find(({ id, tpmEnable }) => id === WINOS && tpmEnable !== undefined);
  const tpm = windows && {
    ...windows,
    id: TPM,
    enable: windows.tpmEnable === true,
    name: 'Trusted Platform Module',
  };
  for (const entry of tpm ? [...keystores, tpm] : keystores) {
    // A library holds up the whole program while it starts. In between, others get their turn.
    await setImmediate();
    await loadKeyStore(registry, entry);
  }
}

export async function loadKeyStore(registry: TokenRegistry, entry: KeyStoreSetting): Promise<void> {
  try {
    if (registry.keystores.has(entry.id)) return;
    const keyStore = KeyStore.create(entry);
    if (!keyStore.library || isOfOtherPlatform(entry.id)) return;
    if (entry.enable) await reload(registry, keyStore);
    registry.keystores.set(entry.id, keyStore);
  } catch (error) {
    log.error(`loadKeyStore():Caught Exception = ${error}`);
  }
}

function isOfOtherPlatform(keyStoreId: string): boolean {
  const { WINOS, TPM, MACOS } = KeyStoreIds;
  if (keyStoreId === MACOS) return !Misc.isMac();
  return (keyStoreId === WINOS || keyStoreId === TPM) && !Misc.isWin();
}

/** Loads the library afresh. Never throws: the state of the key store tells what came of it. */
export async function reload(registry: TokenRegistry, keyStore: KeyStore): Promise<void> {
  await attempt('reload', keyStore, async () => {
    await closeLibrary(registry, keyStore.id);
    const module = await ModuleFactory.create(keyStore, registry.getModules());
    if (!module) return [];
    const tokens = await dropSpareDevices(registry, await module.load(keyStore));
    // Kept without tokens too, or nobody would notice when one is plugged in.
    registry.modules.set(keyStore.id, module);
    for (const token of tokens) {
      if (token instanceof DeviceToken) setDeviceToken(registry, token);
      else registry.tokens.set(token.id, token);
    }
    return tokens;
  });
}

/** Lists the tokens again through the library that is loaded, and reads their certificates anew. */
export async function load(registry: TokenRegistry, keyStore: KeyStore): Promise<void> {
  await attempt('load', keyStore, async () => {
    const module = registry.modules.get(keyStore.id);
    if (module) await waitForCalls(module.lib);
    const tokens = await dropSpareDevices(registry, (await module?.load(keyStore)) ?? []);
    // From here to the last `setToken` without a pause: nobody finds a token missing that is there.
    const earlier = registry.findTokenByKeyStoreId(keyStore.id);
    forgetLostSessions(tokensOf(registry, keyStore.id), tokens);
    const unlisted = findUnlisted(registry, keyStore, earlier, tokens);
    for (const { id, hash } of earlier) {
      tokenHooks.dropCertificates(hash);
      registry.tokens.delete(id);
    }
    for (const { token, slot } of unlisted) {
      // Others may have come before it. The stores of Windows count their slots in their own way.
      if (token.keyStoreType !== 'Platform') Object.assign(token, { slot, id: `${keyStore.id}-${slot}` });
      registry.tokens.set(token.id, token);
    }
    for (const token of tokens) {
      if (token instanceof DeviceToken) setDeviceToken(registry, chooseToken(token, registry.deviceToken));
      else setToken(registry, token, earlier);
    }
    const current = registry.findTokenByKeyStoreId(keyStore.id);
    for (const token of earlier) if (!current.includes(token)) token.release();
    for (const { hash } of current) await tokenHooks.reloadCertificates(hash);
    return [...tokens, ...unlisted.map(({ token }) => token)];
  });
}

/**
 * A token that can't be made ready ends the listing. Those behind it that the program holds already, and that still
 * answer, stay with their logins. Gives the places where they are now.
 */
function findUnlisted(
  registry: TokenRegistry,
  { id }: KeyStore,
  earlier: readonly BaseToken[],
  listed: readonly BaseToken[],
): { token: BaseToken; slot: number }[] {
  const isListed = ({ handle }: BaseToken) => listed.some((token) => token.handle.equals(handle));
  const unlisted = earlier.filter(
    (token) => !isListed(token) && token.status === 'ACTIVE' && hasSession(token),
  );
  if (unlisted.length === 0) return [];
  const slots = registry.modules.get(id)!.lib.C_GetSlotList(true);
  return unlisted
    .map((token) => ({ token, slot: slots.findIndex((handle) => handle.equals(token.handle)) }))
    .filter(({ slot }) => slot >= 0);
}

/** Puts a freshly loaded token into its place, or the object among `earlier` that goes on standing for it. */
function setToken(registry: TokenRegistry, token: BaseToken, earlier: readonly BaseToken[]): void {
  const placed = [...registry.tokens.values()];
  const same = earlier.filter((each) => each.hash === token.hash && !placed.includes(each));
  const known = same.find(({ id }) => id === token.id) ?? same.at(-1);
  registry.tokens.set(token.id, chooseToken(token, known));
}

export async function clearKeyStore(registry: TokenRegistry, keyStoreId: string): Promise<void> {
  const tokens = registry.findTokenByKeyStoreId(keyStoreId);
  await waitForWork(tokens);
  for (const { lib } of tokens) await waitForCalls(lib);
  for (const token of tokens) {
    tokenHooks.dropCertificates(token.hash);
    registry.tokens.delete(token.id);
    token.release();
  }
  registry.keystores.delete(keyStoreId);
  registry.modules.delete(keyStoreId);
}

/** Switches a key store on or off in the settings too, after which the application restarts its managers. */
export async function setKeyStoreState(registry: TokenRegistry, id: string, enable: boolean): Promise<void> {
  try {
    await clearKeyStore(registry, id);
    const isTpm = id === KeyStoreIds.TPM;
    const { keystores } = getConfig();
    const entry = keystores.find((each) => each.id === (isTpm ? KeyStoreIds.WINOS : id));
    if (!entry) return;
    log.info(`setKeyStoreState():before = ${Misc.maskJson(keystores, 'pin')}`);
    Object.assign(entry, isTpm ? { tpmEnable: enable } : { enable });
    log.info(`setKeyStoreState():after = ${Misc.maskJson(keystores, 'pin')}`);
    ConfigManager.getInstance().update({ keystores });
    if (!isTpm) await loadKeyStore(registry, entry);
  } catch (error) {
    log.error(`setKeyStoreState():Caught Exception = ${error}`);
    throw error;
  }
}

async function closeLibrary(registry: TokenRegistry, keyStoreId: string): Promise<void> {
  const module = registry.modules.get(keyStoreId);
  if (!module) return;
  const tokens = tokensOf(registry, keyStoreId);
  await waitForWork(tokens);
  await waitForCalls(module.lib);
  for (const token of tokens) {
    token.release();
    registry.tokens.delete(token.id);
    if (token === registry.deviceToken) registry.deviceToken = undefined;
  }
  registry.modules.delete(keyStoreId);
  try {
    module.finalize();
  } finally {
    module.close();
  }
}

/** With the device token. */
export function tokensOf(registry: TokenRegistry, keyStoreId: string): BaseToken[] {
  const { deviceToken } = registry;
  const tokens = registry.findTokenByKeyStoreId(keyStoreId);
  return deviceToken?.keyStoreId === keyStoreId ? [...tokens, deviceToken] : tokens;
}

/**
 * A start at which the device token can't be read makes another one. Of several the one with the registrations counts:
 * the last, as somebody may have signed in anew. The one in use stays until the next start.
 */
async function dropSpareDevices(registry: TokenRegistry, tokens: BaseToken[]): Promise<BaseToken[]> {
  const devices = tokens.filter((token) => token instanceof DeviceToken);
  if (devices.length < 2) return tokens;
  let chosen = devices.find(({ hash }) => hash === registry.deviceToken?.hash);
  for (const each of devices.toReversed()) {
    if (chosen) break;
    if ((await each.getDeviceSettings()).size > 0) chosen = each;
  }
  chosen ??= devices[0];
  const spare = devices.filter((each) => each !== chosen);
  for (const each of spare) each.release();
  return tokens.filter((token) => !spare.some((each) => each === token));
}

function setDeviceToken(registry: TokenRegistry, token: DeviceToken): void {
  const earlier = registry.deviceToken;
  if (earlier === token) return;
  if (earlier && earlier.id !== token.id) log.info(`setDeviceToken():${earlier.id} is now ${token.id}`);
  earlier?.release();
  registry.deviceToken = token;
}

async function attempt(name: string, keyStore: KeyStore, work: () => Promise<BaseToken[]>): Promise<void> {
  const start = performance.now();
  let available = false;
  try {
    available = (await work()).length > 0;
  } catch (error) {
    log.error(`${name}():Caught Exception = ${error}`);
  }
  Object.assign(keyStore, { available, status: available ? 'ACTIVE' : 'INACTIVE' });
  log.info(`${name}():${keyStore.id}:elapsed = ${(performance.now() - start).toFixed(2)} (ms)`);
}
