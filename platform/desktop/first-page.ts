import type { ChildProcess } from 'node:child_process';
import { subscribe, unsubscribe } from 'node:diagnostics_channel';
import { setTimeout as delay } from 'node:timers/promises';
import type { Browser } from 'puppeteer-core';

/** What can keep a browser's first page from the program: a key that stops it, and the policies of companies. */

/** Every window begins with this page. An application window needs an address, and this one needs no network. */
export const BLANK_PAGE = 'data:text/html,<title>%20</title>';

const LOOK_INTERVAL_MS = 100;
/** So often in a row the page has to be there, and closed to everybody, before that counts as forbidden. */
const CLOSED_LOOKS = 10;
/** So often in a row a page has to be without an address before that counts as stopped. */
const STOPPED_LOOKS = 3;
/** It comes in place of the page where everybody has to sign in to the browser first. */
const PROFILE_LIST = /^\w+:\/\/profile-picker\b/;
/** The browser says so on its error output alone, and never answers. */
const STEERING_REFUSED = 'DevTools remote debugging is disallowed by the system admin.';

/** The browser runs, and gives the program no window. Another start would change nothing. */
export class Refusal extends Error {
  override readonly name = 'Refusal';
}

/** The library keeps the output of the browser to itself, but not that it has started it. */
export function onRefusal(program: string, tell: (reason: Error) => void): () => void {
  const onProcess = (message: unknown) => {
    const { process: started } = message as { process: ChildProcess };
    started.once('spawn', () => {
      if (started.spawnfile !== program) return;
      started.stderr?.on(
        'data',
        (text: Buffer) => text.includes(STEERING_REFUSED) && tell(new Refusal(STEERING_REFUSED)),
      );
    });
  };
  subscribe('child_process', onProcess);
  return () => unsubscribe('child_process', onProcess);
}

/**
 * Escape can stop the first page before it has an address. Nobody would hear of its window then, so it loads again,
 * deaf to keys. Throws when a company's policies let nobody have the page.
 */
export async function watchFirstPage(browser: Browser, opened: Promise<unknown>): Promise<void> {
  const isOver = opened.then(
    () => true,
    () => true,
  );
  const session = await browser.target().createCDPSession();
  let closedLooks = 0;
  let stoppedLooks = 0;
  do {
    const { targetInfos } = await session.send('Target.getTargets');
    if (targetInfos.some(({ url }) => PROFILE_LIST.test(url)))
      throw new Refusal('It asks for a sign-in first');
    const isClosed = targetInfos.some(({ url, attached }) => url === BLANK_PAGE && !attached);
    closedLooks = isClosed ? closedLooks + 1 : 0;
    if (closedLooks === CLOSED_LOOKS) throw new Refusal('Its pages may not be steered');
    // Once it is there, nothing has stopped it. A link that the system hands over meanwhile, and that leads nowhere, has no
    // address for a moment either, and would be lost.
    const isThere = targetInfos.some(({ url }) => url === BLANK_PAGE);
    const stopped = isThere ? undefined : targetInfos.find(({ type, url }) => type === 'page' && url === '');
    stoppedLooks = stopped ? stoppedLooks + 1 : 0;
    if (!stopped || stoppedLooks < STOPPED_LOOKS) continue;
    const page = await session.connection()!.createSession(stopped);
    await page.send('Input.setIgnoreInputEvents', { ignore: true });
    await page.send('Page.navigate', { url: BLANK_PAGE });
    await page.detach();
  } while (!(await Promise.race([isOver, delay(LOOK_INTERVAL_MS)])));
}
