import { IPCMessage } from '../../common/ipc-message';
import { Slot } from '../pkcs11/slot';
import { setPinPad } from '../token/pin-pad';
import { TokenFactory } from '../token/token-factory';
import { tokenHooks } from '../token/token-hooks';
import { AppContext } from './app-context';
import { IPCClient } from './ipc-client';
import { PINDialog } from './pin-dialog';

/** Gives the token layers what stands above them. Comes before the token manager starts. */
export function connectTokens(): void {
  Slot.setTokenFactory(TokenFactory.create);
  setPinPad(PINDialog);
  AppContext.getInstance().windowsToClose.push(() => PINDialog.dialog?.close());
  tokenHooks.isDashboardOpen = () => AppContext.getInstance().dashboard !== undefined;
  tokenHooks.sendToWindows = (message) => IPCClient.send(IPCMessage.create('TokenManager', message));
}
