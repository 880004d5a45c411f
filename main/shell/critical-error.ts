import { desktop } from '../../platform/desktop';
import { Logger } from '../core/logger';
import { t } from '../locales';
import { AppContext } from './app-context';

const log = Logger.getLogger('Main');

/**
 * Logs a failure that nobody handled, and shows it once the desktop is ready. The program lives on. Never
 * throws: that failure would come back here, without end.
 */
export async function handleError(message: string, stack = ''): Promise<void> {
  log.error(`handleError():${message}`);
  if (stack !== '') log.error(`handleError():stacktrace=${stack}`);
  try {
    if (!desktop().isReady) return;
    await desktop().showMessageBox({
      type: 'error',
      title: t('error.main-critical-error'),
      message,
      detail: stack,
      icon: AppContext.getInstance().aboutIconPath,
    });
  } catch (error) {
    log.error(`handleError():Can't show it: ${error}`);
  }
}
