import { IPCMessage } from '../../common/ipc-message';
import { connectProgram } from '../localapi/program';
import { AppContext } from './app-context';
import { IPCClient } from './ipc-client';
import { askUser } from './question-dialog';

/** Gives the commands the program around them. */
export function connectLocalApi(): void {
  const context = AppContext.getInstance();
  connectProgram({
    version: context.version,
    get activated() {
      return context.activated;
    },
    // The window does it itself, once the user has closed an open dialog.
    reloadDashboard: () =>
      IPCClient.send(IPCMessage.create('AppContext', { type: 'Window', event: 'Reload' }), ['dashboard']),
    askUser,
  });
}
