/*
 * Attaches the listeners of the process and the desktop, and so decides where control goes after
 * start. Failures that nobody handled go to `handleError`, and the start of the desktop leads to
 * `readySequence`. Addresses, files and second starts go to the functions for command lines and
 * addresses. Messages from windows end in `IPCClient`, either queued without an answer or run as a
 * request.
 */
import { desktop } from '../../platform/desktop';
import { JobManager } from '../automation/job-manager';
import { NotifyManager } from '../automation/notices/notify-manager';
import { PostActionManager } from '../automation/scripts/post-action-manager';
import { CertMgmtService } from '../certops/cert-mgmt-service';
import { Logger } from '../core/logger';
import { Misc } from '../core/misc';
import { program } from '../core/program';
import { AppContext } from './app-context';
import { handleError } from './critical-error';
import { customUriCall, openFile, secondInstance } from './custom-uri';
import { IPCClient } from './ipc-client';
import { readySequence } from './ready-sequence';
import { registerRequests } from './requests';

const log = Logger.getLogger('Main');

/** Who listens to what, for the life of the process. */
export function registerEvents(): void {
  // With a listener here Node doesn't end the process on such an error. `void` is enough, since
  // `handleError` catches its own failures.
  process.on('uncaughtException', (error) => {
    log.error("ErrorHandler Detected 'uncaughtException'");
    void handleError(Misc.getErrMsg(error), error?.stack);
  });
  // So libraries tell what keeps them from nothing, such as a damaged token beside the sound ones.
  process.on('warning', ({ name, message }) => log.warn(`${name}: ${message}`));
  // A promise can be rejected with something that is no `Error` and has no stack. Such a reason is
  // logged as JSON: `{ code: 5 }` appears as `{"code":5}`.
  process.on('unhandledRejection', (reason) => {
    const details = reason instanceof Error ? reason.stack : JSON.stringify(reason);
    log.error(`ErrorHandler Detected 'unhandledRejection' ${details}`);
    void handleError(Misc.getErrMsg(reason));
  });

  const app = desktop();
  app.on('ready', readySequence);
  app.on('activate', () => log.debug('AppEvent[activate]'));
  app.on('window-all-closed', () => log.debug('AppEvent[window-all-closed]:living on in the tray'));
  app.on('before-quit', () => {
    log.info('AppEvent[before-quit]');
    // Set before anything is shut down, so code that asks for it during the shutdown already sees
    // the end coming.
    program.isEnding = true;
    // A check still running now would be cut off by the quit, so the job manager is told to repeat
    // the checks.
    if (CertMgmtService.getInstance().isChecking) JobManager.getInstance().repeatChecks();
  });
  app.on('will-quit', async () => {
    await PostActionManager.getInstance().stop();
    await AppContext.getInstance().finalize();
    NotifyManager.getInstance().clearOsNotice();
  });
  app.on('quit', () => {
    log.info('AppEvent[quit]');
    app.exit(1);
  });
  app.on('second-instance', secondInstance);
  app.on('open-url', customUriCall);
  app.on('open-file', openFile);
  app.on('render-process-gone', (window, details) =>
    log.debug(`AppEvent[render-process-gone]:${window.address}, details=${JSON.stringify(details)}`),
  );
  app.on('child-process-gone', (details) =>
    log.debug(`AppEvent[child-process-gone]:${JSON.stringify(details)}`),
  );

  // Fills the table in which `IPCClient.exec` looks up sender and type, such as `Dashboard
  // TokenCommand`. Without it, requests on `main` end in 'Command not yet implemented'.
  registerRequests();
  app.listen('main', (message) => IPCClient.recv(message));
  app.listen('netstat', (status) => log.debug(`IPC-RECV(netstat):${status}`));
  app.handle('postscripts', (tokenId) => PostActionManager.getInstance().getCachesOfToken(tokenId));
  app.handle('main', (message, window) => {
    // `IPCClient.exec` reads `message.from` at once, which on null or undefined would fail with a
    // far less telling error.
    if (message === undefined || message === null) throw new Error('Argument not found');
    return IPCClient.invk(message, window);
  });
}
