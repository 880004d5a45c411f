import { IPCMessage } from '../../common/ipc-message';
import { Slot } from '../pkcs11/slot';
import { TokenFactory } from '../token/token-factory';
import { tokenHooks } from '../token/token-hooks';
import { AppContext } from './app-context';
import { IPCClient } from './ipc-client';

/** Gives the token layers what stands above them. Comes before the token manager starts. */
export function connectTokens(): void {
  Slot.setTokenFactory(TokenFactory.create);
  tokenHooks.isDashboardOpen = () => AppContext.getInstance().dashboard !== undefined;
  tokenHooks.sendToWindows = (message) => IPCClient.send(IPCMessage.create('TokenManager', message));
}
