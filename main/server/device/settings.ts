import type { DeviceSetting } from '../../../common/device-setting';
import type { Result } from '../../../common/result';
import { Logger } from '../../core/logger';
import type { DeviceToken } from '../../token/kinds/device-token';
import { TokenManager } from '../../token/token-manager';

const log = Logger.getLogger('DeviceManager');

/** Registrations that the web service is just being asked to end. They are stored as ended, but hold until it has. */
const leaving = new Set<string>();

/** Asked for anew each time: a key store that is reloaded brings another one. */
export function deviceToken(): DeviceToken {
  const token = TokenManager.getInstance().getDeviceToken();
  if (!token) throw new Error('Undefined device token');
  return token;
}

/** By id, in the order of the device token. */
export async function readSettings(): Promise<Map<string, DeviceSetting>> {
  const settings = await deviceToken().getDeviceSettings();
  for (const id of leaving) setValid(settings, id, true);
  for (const { replaces = [] } of settings.values()) {
    for (const id of replaces) setValid(settings, id, false);
  }
  return settings;
}

function setValid(settings: Map<string, DeviceSetting>, id: string, valid: boolean): void {
  const setting = settings.get(id);
  if (setting) setting.valid = valid;
}

/** The first one in force that matches. */
export async function findValid(
  matches: (setting: DeviceSetting) => boolean,
): Promise<DeviceSetting | undefined> {
  return [...(await readSettings()).values()].find((setting) => setting.valid && matches(setting));
}

export async function saveDeviceSetting(setting: DeviceSetting): Promise<Result> {
  setting.updatedAt = new Date().toISOString();
  const result = await deviceToken().setDeviceSetting(setting);
  if (!result.success) {
    log.warn(`saveDeviceSetting():Failed to save DeviceSetting ${setting.id}: ${result.error}`);
  }
  return result;
}

/** Throws when the token refuses. */
export async function store(setting: DeviceSetting): Promise<void> {
  const { success, error } = await saveDeviceSetting(setting);
  if (!success) throw new Error(error);
}

/** Stores the replaced registrations as ended, also those of a run of the program that didn't come that far. */
export async function finishReplacements(): Promise<void> {
  const settings = await readSettings();
  for (const { replaces, ...setting } of settings.values()) {
    if (!replaces) continue;
    for (const id of replaces) {
      const replaced = settings.get(id);
      if (replaced) await store(replaced);
    }
    await store(setting);
  }
}

/**
 * Runs `tell`, which asks the web service to end the registration. Whoever is killed meanwhile is signed out
 * here, whatever the service has done. A failure leaves the registration in force.
 */
export async function endWhile(setting: DeviceSetting, tell: () => Promise<void>): Promise<void> {
  leaving.add(setting.id);
  try {
    await store({ ...setting, valid: false });
    try {
      await tell();
    } catch (error) {
      await saveDeviceSetting({ ...setting, valid: true });
      throw error;
    }
  } finally {
    leaving.delete(setting.id);
  }
}
