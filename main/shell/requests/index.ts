/*
 * Ties each pair of window name and request type to the class that does the work. A pair that is
 * not listed is refused, even if another window may make the same request: the dashboard may send
 * Config, EnrollWindow may not.
 */
import { IPCClient } from '../ipc-client';
import { IPCHandleCommand } from './command';
import { IPCHandleConfig } from './config';
import { IPCHandleKeyStoreCommand } from './key-store-command';
import { IPCHandleNotice } from './notice';
import { IPCHandleOpenLink } from './open-link';
import { IPCHandleTnc } from './tnc';
import { IPCHandleTokenCommand } from './token-command';
import { IPCHandleWindow } from './window';

/** Which window may make which request. */
export function registerRequests(): void {
  IPCClient.register('Dashboard', 'Window', IPCHandleWindow);
  IPCClient.register('Dashboard', 'Config', IPCHandleConfig);
  IPCClient.register('Dashboard', 'TokenCommand', IPCHandleTokenCommand);
  IPCClient.register('Dashboard', 'KeyStoreCommand', IPCHandleKeyStoreCommand);
  IPCClient.register('Dashboard', 'Command', IPCHandleCommand);
  IPCClient.register('Dashboard', 'OpenLink', IPCHandleOpenLink);
  IPCClient.register('Dashboard', 'Notice', IPCHandleNotice);
  // One class serves both windows, so an event added to it is open to this one too.
  IPCClient.register('EnrollWindow', 'Window', IPCHandleWindow);
  IPCClient.register('TncWindow', 'Tnc', IPCHandleTnc);
}
