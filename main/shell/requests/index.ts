import { IPCClient } from '../ipc-client';
import { IPCHandleCommand } from './command';
import { IPCHandleConfig } from './config';
import { IPCHandleKeyStoreCommand } from './key-store-command';
import { IPCHandleNotice } from './notice';
import { IPCHandleOpenLink } from './open-link';
import type { RequestClass } from './request';
import { IPCHandleTokenCommand } from './token-command';
import { IPCHandleWindow } from './window';

/** Which window may make which request. */
const REQUESTS: readonly [from: string, type: string, request: RequestClass][] = [
  ['Dashboard', 'Window', IPCHandleWindow],
  ['Dashboard', 'Config', IPCHandleConfig],
  ['Dashboard', 'TokenCommand', IPCHandleTokenCommand],
  ['Dashboard', 'KeyStoreCommand', IPCHandleKeyStoreCommand],
  ['Dashboard', 'Command', IPCHandleCommand],
  ['Dashboard', 'OpenLink', IPCHandleOpenLink],
  ['Dashboard', 'Notice', IPCHandleNotice],
  ['EnrollWindow', 'Window', IPCHandleWindow],
];

export function registerRequests(): void {
  for (const request of REQUESTS) IPCClient.register(...request);
}
