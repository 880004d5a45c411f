import type { Question } from '../../common/question';
import { desktop } from '../../platform/desktop';
import { ConfigManager } from '../core/config/config-manager';
import { AppContext } from './app-context';

const WIDTH = 580;
const HEIGHT = 430;

let isOpen = false;

/**
 * Asks the user whether somebody may have what he wants, in a window that closes when nobody waits for the answer any
 * more. One question at a time: pages could fill the screen with them, so another one counts as refused.
 */
export async function askUser(question: Question, gone?: AbortSignal): Promise<boolean> {
  if (isOpen || gone?.aborted) return false;
  isOpen = true;
  let isAllowed = false;
  const { productName: title, iconPath: icon } = AppContext.getInstance();
  const window = desktop().openWindow({ title, icon, width: WIDTH, height: HEIGHT, dialog: true });
  const close = () => window.close();
  const stopListening = desktop().listen('question', (answer, sender) => {
    if (sender !== window) return;
    isAllowed = answer === true;
    close();
  });
  gone?.addEventListener('abort', close);
  try {
    const closed = new Promise<void>((resolve) => {
      window.on('closed', resolve);
    });
    const { locale } = ConfigManager.getInstance().getConfig().setting;
    await window.load({ target: 'question', locale, ...question });
    if (!window.isDestroyed) window.focus();
    await closed;
    return isAllowed;
  } finally {
    gone?.removeEventListener('abort', close);
    stopListening();
    isOpen = false;
  }
}
