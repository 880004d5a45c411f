import { desktop } from '../../platform/desktop';
import { Logger } from '../core/logger';
import { Misc } from '../core/misc';
import { t } from '../locales';
import { AppContext } from './app-context';
import { customUriCall, secondInstance } from './custom-uri';
import { IPCClient } from './ipc-client';
import { readySequence } from './ready-sequence';
import { registerRequests } from './requests';

const log = Logger.getLogger('Main');

/** Logs a failure that nobody handled, and shows it once the desktop is ready. The program lives on. */
export async function handleError(message: string, stack = ''): Promise<void> {
  log.error(`handleError():${message}`);
  if (stack !== '') log.error(`handleError():stacktrace=${stack}`);
  if (!desktop().isReady) return;
  await desktop().showMessageBox({
    type: 'error',
    title: t('error.main-critical-error'),
    message,
    detail: stack,
    icon: AppContext.getInstance().aboutIconPath,
  });
}

/** Who listens to what, for the life of the process. */
export function registerEvents(): void {
  process.on('uncaughtException', (error) => {
    log.error("ErrorHandler Detected 'uncaughtException'");
    void handleError(error.message, error.stack);
  });
  process.on('unhandledRejection', (reason) => {
    log.error("ErrorHandler Detected 'unhandledRejection'");
    void handleError(Misc.getErrMsg(reason), reason instanceof Error ? reason.stack : '');
  });

  const app = desktop();
  app.on('ready', readySequence);
  app.on('activate', () => log.debug('AppEvent[activate]'));
  app.on('window-all-closed', () => log.debug('AppEvent[window-all-closed]:living on in the tray'));
  app.on('before-quit', () => log.info('AppEvent[before-quit]'));
  app.on('will-quit', () => AppContext.getInstance().finalize());
  app.on('quit', () => {
    log.info('AppEvent[quit]');
    app.exit(1);
  });
  app.on('second-instance', secondInstance);
  app.on('open-url', customUriCall);
  app.on('child-process-gone', (details) =>
    log.debug(`AppEvent[child-process-gone]:${JSON.stringify(details)}`),
  );

  registerRequests();
  app.listen('main', (message) => IPCClient.recv(message));
  app.listen('netstat', (status) => log.debug(`IPC-RECV(netstat):${status}`));
  app.handle('main', (message) => {
    if (message === undefined || message === null) throw new Error('Argument not found');
    return IPCClient.invk(message);
  });
}
