import { TokenRegStatus } from '../../../common/enums';
import { IPCMessage } from '../../../common/ipc-message';
import type { RegistrationOption } from '../../../common/token-results';
import { aboutToken, type IPCInvoke } from '../ipc-context';
import { Misc } from '../misc';

/**
 * Other applications reach a key store through a component of the operating system: a provider on Windows, a token
 * application on macOS.
 */

/** What can be done next about the component. */
export const REGISTRATION_STEPS: Record<TokenRegStatus, RegistrationOption | undefined> = {
  [TokenRegStatus.NOT_INSTALLED]: 'register',
  [TokenRegStatus.INSTALLED_LATEST]: 'unregister',
  [TokenRegStatus.INSTALLED_OUTDATED]: 'upgrade',
  [TokenRegStatus.OUTDATED_REQ_CLEAN]: 'remove_install',
  [TokenRegStatus.UNKNOWN]: undefined,
};

/** Everywhere but on macOS the main process asks for a provider. */
export const componentSystem = () => (Misc.isMac() ? 'mac' : 'win');

export async function requestStatus(
  ipcInvoke: IPCInvoke,
  tokenId: string,
): Promise<TokenRegStatus | undefined> {
  try {
    const message = IPCMessage.create('Dashboard', { ...aboutToken(tokenId), event: 'GetTokenRegStatus' });
    const { success, data } = await ipcInvoke(message);
    return success ? data : undefined;
  } catch (error) {
    console.error('Registration status unknown:', error);
    return undefined;
  }
}

/** Whether it succeeded. Rejects when the main process can't be reached. */
export async function requestRegistration(
  ipcInvoke: IPCInvoke,
  tokenId: string,
  regType: RegistrationOption,
): Promise<boolean> {
  const message = IPCMessage.create('Dashboard', { ...aboutToken(tokenId), event: 'RegisterToken', regType });
  return (await ipcInvoke(message)).success;
}
