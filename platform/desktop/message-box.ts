import { readFileSync } from 'node:fs';
import type { Page } from 'puppeteer-core';
import type { Asker, Askers } from './askers';
import { loadDeaf, middleOfScreen, raise, takeKeys } from './frame';
import type { DesktopLog, MessageBoxOptions } from './types';

const WIDTH = 460;
/** Of the page: tells that the user has gone there. */
const FOCUS_FUNCTION = 'focused';

type Box = Omit<MessageBoxOptions, 'limitMs'> & { buttons: string[] };

interface OpenBox {
  answer: Promise<number>;
  /** There once the box can be seen. */
  asker?: Asker;
}

/** Shows message boxes, each in a window of its own. */
export class MessageBoxes {
  /** The boxes that are open, by their contents. */
  private readonly open = new Map<string, OpenBox>();

  constructor(
    private readonly openPage: () => Promise<Page>,
    private readonly askers: Askers,
    private readonly log: DesktopLog,
  ) {}

  /** A box that says the same as one still open is that one: a failing job must not fill the screen. */
  show(options: MessageBoxOptions): Promise<number> {
    const key = JSON.stringify(options);
    const earlier = this.open.get(key);
    if (earlier) {
      earlier.asker
        ?.raise()
        .catch((error) => this.log.debug(`A message box stays where it is: ${error.message}`));
      return earlier.answer;
    }
    const box: Partial<OpenBox> = {};
    // Once it has its answer, the same text is a new question, however long the window takes to close.
    const answer = this.ask(options, box, () => this.open.delete(key));
    this.open.set(key, Object.assign(box, { answer }));
    return answer;
  }

  private async ask(
    { buttons = ['OK'], icon, limitMs, ...rest }: MessageBoxOptions,
    opened: Partial<OpenBox>,
    onAnswer: () => void,
  ): Promise<number> {
    const byFrame = buttons.length - 1;
    let page: Page;
    try {
      page = await this.openPage();
    } catch (error) {
      const text = `${rest.title}: ${rest.message}`;
      this.log.error(`A message box can't be shown (${(error as Error).message}). It says: ${text}`);
      process.stderr.write(`${text}\n`);
      onAnswer();
      return byFrame;
    }
    const closed = new Promise<number>((resolve) => {
      page.once('close', () => resolve(byFrame));
      page.browser().once('disconnected', () => resolve(byFrame));
    });
    const box = { ...rest, buttons, icon: icon && imageAddress(icon) };
    const pressed = this.fill(page, box, opened).catch((error) => {
      this.log.debug(`A message box has ended: ${error.message}`);
      return byFrame;
    });
    const late = new Promise<number>((resolve) => {
      if (limitMs !== undefined) setTimeout(resolve, limitMs, -1).unref();
    });
    const answer = await Promise.race([pressed, closed, late]);
    onAnswer();
    // A browser that ends with its last window may never say that this one has closed.
    await Promise.race([closed, page.close().catch(() => undefined)]);
    return answer;
  }

  private async fill(page: Page, box: Box, opened: Partial<OpenBox>): Promise<number> {
    const session = await page.createCDPSession();
    // Escape would stop what loads, and count as the answer to a box that nobody has seen.
    await session.send('Input.setIgnoreInputEvents', { ignore: true });
    // The empty page may still be on its way, and would wipe the box away.
    await loadDeaf(page, 'data:text/html,<!doctype html><meta charset="utf-8">');
    // The mouse's "back" button would lead to the empty page, and count as the answer too.
    await session.send('Page.resetNavigationHistory');
    const asker: Asker = {
      kind: 'box',
      get native() {
        const processId = page.browser().process()?.pid;
        return processId && !page.isClosed() ? { processId, title: box.title } : undefined;
      },
      raise: () => raise(page, session),
    };
    await page.exposeFunction(FOCUS_FUNCTION, () => this.askers.use(asker));
    const height = await page.evaluate(draw, box, WIDTH, FOCUS_FUNCTION);
    const { windowId } = await session.send('Browser.getWindowForTarget');
    // A maximised window ignores its size.
    await session.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } });
    const bounds = await middleOfScreen(page, { width: WIDTH, height }, 1 / 3);
    await session.send('Browser.setWindowBounds', { windowId, bounds });
    opened.asker = asker;
    try {
      await this.askers.add(asker);
      await takeKeys(page, session);
      return await page.evaluate(() => (globalThis as unknown as { pressed: Promise<number> }).pressed);
    } finally {
      this.askers.remove(asker);
    }
  }
}

function imageAddress(path: string): string | undefined {
  try {
    return `data:image/png;base64,${readFileSync(path, 'base64')}`;
  } catch {
    return undefined;
  }
}

/** Runs in the page. Returns the height that the box needs. Enter presses the first button, Escape the last. */
function draw(box: Box, width: number, focusFunction: string): number {
  const element = (name: string, style: string, text = '') => {
    const made = document.createElement(name);
    made.style.cssText = style;
    made.textContent = text;
    return made;
  };
  document.title = box.title;
  document.documentElement.style.colorScheme = 'light dark';
  document.body.style.cssText = `margin:0;width:${width}px;box-sizing:border-box;padding:20px;font:14px system-ui,sans-serif`;
  const mark = { info: ['i', '#1677ff'], warning: ['!', '#d48806'], error: ['×', '#cf1322'] }[box.type];
  const round =
    'flex:none;width:40px;height:40px;border-radius:20px;font:600 26px/40px system-ui;text-align:center;color:#fff';
  const image = box.icon
    ? Object.assign(element('img', 'flex:none;width:40px;height:40px'), { src: box.icon })
    : element('div', `${round};background:${mark[1]}`, mark[0]);
  const texts = element('div', 'min-width:0;overflow-wrap:anywhere;white-space:pre-wrap');
  texts.id = 'texts';
  texts.append(element('div', 'font-weight:600', box.message));
  if (box.detail) texts.append(element('div', 'margin-top:8px;max-height:300px;overflow:auto', box.detail));
  const row = element('div', 'display:flex;gap:16px');
  row.append(image, texts);
  const buttons = element('div', 'display:flex;gap:8px;justify-content:flex-end;margin-top:20px');
  const pressed = new Promise<number>((resolve) => {
    box.buttons.forEach((text, index) => {
      const button = element('button', 'min-width:80px;padding:6px 12px;font:inherit', text);
      button.addEventListener('click', () => resolve(index));
      // Screen readers read the button that has the focus, and what describes it.
      button.setAttribute('aria-describedby', texts.id);
      buttons.append(button);
    });
    addEventListener('keydown', ({ key }) => {
      if (key === 'Escape') resolve(box.buttons.length - 1);
    });
  });
  Object.assign(globalThis, { pressed });
  addEventListener('focus', (globalThis as unknown as Record<string, () => void>)[focusFunction]!);
  document.body.replaceChildren(row, buttons);
  buttons.querySelector('button')?.focus();
  return Math.ceil(document.body.getBoundingClientRect().height) + outerHeight - innerHeight;
}
