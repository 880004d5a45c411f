import { IPCClient } from '../ipc-client';
import { IPCHandleConfig } from './config';
import { IPCHandleOpenLink } from './open-link';
import { IPCHandleWindow } from './window';

/** Which window may make which request. */
export function registerRequests(): void {
  IPCClient.register('Dashboard', 'Window', IPCHandleWindow);
  IPCClient.register('Dashboard', 'Config', IPCHandleConfig);
  IPCClient.register('Dashboard', 'OpenLink', IPCHandleOpenLink);
  IPCClient.register('EnrollWindow', 'Window', IPCHandleWindow);
}
