import type { Question } from '../../common/question';
import { desktop } from '../../platform/desktop';
import { currentCaller } from '../core/caller';
import { ConfigManager } from '../core/config/config-manager';
import { domainOf } from '../core/page-rests';
import { onLanguageChange } from '../locales';
import { AppContext } from './app-context';

const WIDTH = 580;
const HEIGHT = 430;

const REST_MS = 60_000;

let isOpen = false;
/** By domain, when a page's last question ended without a yes. */
const refusals = new Map<string, number>();

/**
 * Asks the user whether somebody may have what he wants, in a window that closes when nobody waits for the answer any
 * more. One question at a time: pages could fill the screen with them, so another one counts as refused. So does what
 * the same page wants in the minute after a no, or nobody could type until the page is closed.
 */
export async function askUser(question: Question, gone?: AbortSignal): Promise<boolean> {
  const domain = domainOf(question.asker);
  // A link that he opens himself comes with no client.
  const isClient = currentCaller().kind === 'client';
  const isResting = isClient && performance.now() - (refusals.get(domain) ?? -REST_MS) < REST_MS;
  if (isOpen || isResting || gone?.aborted) return false;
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
    const load = () => {
      const { locale } = ConfigManager.getInstance().getConfig().setting;
      return window.load({ target: 'question', locale, ...question });
    };
    window.on(
      'closed',
      onLanguageChange(() => void load()),
    );
    await load();
    if (!window.isDestroyed) window.focus();
    await closed;
    return isAllowed;
  } finally {
    gone?.removeEventListener('abort', close);
    stopListening();
    isOpen = false;
    if (isClient && !isAllowed) refusals.set(domain, performance.now());
  }
}
