/*
 * Opens real windows, dialogs and message boxes in a browser and asks their pages which of them
 * hears the keyboard, what they show and which answer comes back. One `SeenDesktop` serves the
 * whole file, so a window left open would disturb later tests: `open` notes its windows for the
 * clean-up, and `openBox` closes its box when the test is over. The keyboard tests let pending
 * orders to the frame finish with `settle`, then press a key and learn from `findListener` who got
 * it.
 */
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, afterEach, beforeAll, describe, expect, it, onTestFinished, vi } from 'vitest';
import { type Asker, Askers } from './askers';
import { Keyboard } from './fixture/keyboard';
import { eventually, SeenDesktop } from './fixture/seen-desktop';
import type { DesktopWindow, MessageBoxOptions } from './types';

/** Dialogs and message boxes, and what they leave to the other windows. */

// Starting a browser takes long on a busy machine.
vi.setConfig({ testTimeout: 90_000 });

let seen: SeenDesktop;
beforeAll(async () => {
  seen = await SeenDesktop.start();
});
afterAll(() => seen.stop());

describe('a window beside others that wait for an answer', () => {
  const opened: DesktopWindow[] = [];
  const open = async (...options: Parameters<SeenDesktop['openWindow']>) => {
    const window = await seen.openWindow(...options);
    opened.push(window);
    return window;
  };
  afterEach(() => {
    for (const window of opened.splice(0)) window.close();
  });

  const openBox = async () => {
    const answer = seen.desktop.showMessageBox({ type: 'info', title: 'Question', message: 'Now?' });
    const page = await seen.pageTitled('Question');
    // Closing the page answers the box, and waiting for that answer keeps it from reaching into
    // the next test. The close itself isn't awaited, as its own reply may not come.
    onTestFinished(async () => {
      page.close().catch(() => undefined);
      await answer;
    });
    return page;
  };
  const openDialog = async () => seen.pageOf(await open({ dialog: true }, { target: 'dialog' }));

  /** Which of the pages hears the keyboard, once it has come to rest. */
  const findListener = async (pages: Record<string, Page>) => {
    const keyboard = new Keyboard();
    // Each call marks the pages anew, since a listener is used up by its first key and a page may
    // still be marked from the call before.
    for (const page of Object.values(pages)) {
      await page.evaluate(() => {
        Object.assign(globalThis, { heard: false });
        addEventListener('keydown', () => Object.assign(globalThis, { heard: true }), { once: true });
      });
    }
    // Presses again in each round, because a key can come before the focus has settled. Throwing
    // asks for the next round.
    return eventually(async () => {
      keyboard.press('a');
      for (const [name, page] of Object.entries(pages)) {
        if (await page.evaluate(() => (globalThis as unknown as { heard: boolean }).heard)) return name;
      }
      throw new Error('Nobody hears the keyboard');
    });
  };
  /** Until all that the program has asked of the frame is done. */
  const settle = async (window: DesktopWindow) => {
    const page = await seen.pageOf(window);
    const height = (await page.evaluate(() => innerHeight)) + 10;
    // Ten pixels more than now, say 610 after 600, can't be there already. Once the page sees
    // them, the orders given earlier are through as well, as long as the frame takes them in turn.
    window.setSize(700, height);
    await eventually(async () => expect(await page.evaluate(() => innerHeight)).toBe(height));
  };

  it.each([
    { asker: 'a dialog', openAsker: openDialog },
    { asker: 'a message box', openAsker: openBox },
  ])(
    'leaves the keyboard to $asker when the program shows it, and has it when the user goes there',
    async ({ openAsker }) => {
      const window = await open({}, { target: 'other' });
      const other = await seen.pageOf(window);
      const asker = await openAsker();
      const pages = { other, asker };
      await eventually(async () => expect(await asker.evaluate(() => document.hasFocus())).toBe(true));
      window.focus();
      await settle(window);
      expect(await findListener(pages)).toBe('asker');

      // Stands for the user's own step to the window, which doesn't go through `focus`. It is
      // repeated until the program has heard of it.
      await eventually(async () => {
        await other.bringToFront();
        expect(window.isFocused).toBe(true);
      });
      await settle(window);
      expect(await findListener(pages)).toBe('other');
      // He works there already.
      window.focus();
      await settle(window);
      expect(await findListener(pages)).toBe('other');

      // A new window is the program's doing again, so the keyboard goes back to the asker even
      // though the user was last elsewhere.
      const late = await open({}, { target: 'late' });
      await settle(late);
      expect(await findListener({ ...pages, late: await seen.pageOf(late) })).toBe('asker');
    },
  );

  it('leaves the keyboard to a dialog also when the program shows it several times in a row', async () => {
    const window = await open({}, { target: 'other' });
    const other = await seen.pageOf(window);
    const asker = await openDialog();
    await eventually(async () => expect(await asker.evaluate(() => document.hasFocus())).toBe(true));
    // A window that got the keyboard for a moment and lost it again would pass the check of the
    // keys, but not this one.
    const told = vi.fn();
    window.on('focus', told);
    for (let times = 0; times < 5; times++) window.focus();
    await settle(window);
    expect(await findListener({ other, asker })).toBe('asker');
    expect(told).not.toHaveBeenCalled();
  });

  it('lies below dialogs, and below boxes as long as there is a dialog, once the system knows them by their titles', async () => {
    const folder = mkdtempSync(join(seen.machine.home, 'window-manager-'));
    // Notes the third and fifth argument, here title and order, and then fails if the file has one
    // line: the first call ends with 1 != 1, which is false, the second succeeds with 2 != 1. So
    // the system seems not to know the title at first.
    const script = `#!/bin/sh\necho "$3 $5" >> '${folder}/told'\n[ $(wc -l < '${folder}/told') != 1 ]\n`;
    writeFileSync(join(folder, 'wmctrl'), script, { mode: 0o755 });
    vi.stubEnv('PATH', `${folder}${delimiter}${process.env['PATH']}`);
    const told = () => readFileSync(join(folder, 'told'), 'utf8').trimEnd().split('\n');
    const expected: string[] = [];
    const expectNext = async (...orders: string[]) => {
      expected.push(...orders);
      await eventually(() => expect(told()).toEqual(expected));
    };
    await openBox();
    const dialog = await open({ title: 'Dialog', dialog: true });
    // The box comes first as the older one. Its first order fails and is repeated, and the
    // dialog's order waits until then, so that the dialog ends up on top.
    await expectNext('Question add,above', 'Question add,above', 'Dialog add,above');
    dialog.close();
    // The closed dialog gets no order. The box loses its place because no dialog is left.
    await expectNext('Question remove,above');
    vi.unstubAllEnvs();
  });
});

it('a dialog can be used soon, though the system never says whether it has put it above the one before', async () => {
  const asker: Asker = { kind: 'dialog', native: { processId: 1, title: '' }, raise: async () => {} };
  const askers = new Askers({ keepAbove: () => new Promise(() => {}) }, seen.log);
  await askers.add(asker);
  // A copy, because a set would take the same object for one asker. The first dialog counts as
  // above by now, so this call waits, but for about a second at most.
  await askers.add({ ...asker });
});

describe('a message box', () => {
  const question: MessageBoxOptions = {
    type: 'info',
    title: 'Updates',
    message: 'Look now?',
    buttons: ['Yes', 'No'],
  };
  const press = async (title: string, button: string) => {
    const page = await seen.pageTitled(title);
    await page.evaluate((text) => {
      [...document.querySelectorAll('button')].find(({ textContent }) => textContent === text)!.click();
    }, button);
  };

  it('gives the button pressed, and the last one when its frame closes it', async () => {
    const pressed = seen.desktop.showMessageBox(question);
    await press('Updates', 'Yes');
    expect(await pressed).toBe(0);
    const closed = seen.desktop.showMessageBox(question);
    // Whether the browser says that it has closed isn't sure: it may end first.
    (await seen.pageTitled('Updates')).close().catch(() => undefined);
    expect(await closed).toBe(1);
  });

  it('says what is asked to people who listen, with the button that has the keyboard', async () => {
    const answer = seen.desktop.showMessageBox({ ...question, detail: 'It takes a minute.' });
    const page = await seen.pageTitled('Updates');
    await eventually(async () =>
      expect((await page.accessibility.snapshot())?.children).toContainEqual(
        expect.objectContaining({ name: 'Yes', focused: true, description: 'Look now? It takes a minute.' }),
      ),
    );
    await press('Updates', 'Yes');
    await answer;
  });

  it('gives its answer although the browser never says that the window has closed, and asks anew meanwhile', async () => {
    const pressed = seen.desktop.showMessageBox(question);
    // Replaced on the prototype, the method is caught on whichever page object the box calls it.
    const prototype: Page = Object.getPrototypeOf(await seen.pageTitled('Updates'));
    const { close } = prototype;
    let next: Promise<number> | undefined;
    // As when the browser ends with its last window.
    vi.spyOn(prototype, 'close').mockImplementationOnce(async function (this: Page) {
      next = seen.desktop.showMessageBox(question);
      await close.call(this);
      return new Promise(() => {});
    });
    await press('Updates', 'Yes');
    expect(await pressed).toBe(0);
    await press('Updates', 'No');
    // Asked while the old box was closing, the same text gets a box and an answer of its own, not
    // the 0 from before.
    expect(await next).toBe(1);
  });

  it('opens although somebody presses Escape meanwhile, and takes that for an answer only then', async () => {
    // The log is shared by the tests, so earlier lines would count in the last check.
    seen.log.debug.mockClear();
    const keyboard = new Keyboard();
    const timer = setInterval(() => keyboard.press('Escape'), 2);
    onTestFinished(() => clearInterval(timer));
    expect(await seen.desktop.showMessageBox(question)).toBe(1);
    expect(seen.log.debug).not.toHaveBeenCalledWith(expect.stringContaining('A message box has ended'));
  });

  it('opens although keys that were on their way stop it again and again', async () => {
    const earlier = seen.desktop.showMessageBox({ ...question, title: 'Earlier' });
    const prototype: Page = Object.getPrototypeOf(await seen.pageTitled('Earlier'));
    const load = vi.spyOn(prototype, 'goto');
    // Four loads fail in a row, for keys 1 to 4, and the fifth goes through.
    for (let key = 1; key < 5; key++) load.mockRejectedValueOnce(new Error('net::ERR_ABORTED'));
    const pressed = seen.desktop.showMessageBox(question);
    await press('Updates', 'Yes');
    expect(await pressed).toBe(0);
    await press('Earlier', 'No');
    await earlier;
  });

  it('closes by itself when nobody answers in time', async () => {
    // The answer -1 is the index of no button, and can come before the window has gone.
    expect(await seen.desktop.showMessageBox({ ...question, limitMs: 1 })).toBe(-1);
    await eventually(async () => expect(await seen.client!.pages()).toEqual([]));
  });

  it('shows the same text once, what it says as plain text, and another box beside it', async () => {
    const first = seen.desktop.showErrorBox('Critical', '<b>broken</b>');
    const repeated = seen.desktop.showErrorBox('Critical', '<b>broken</b>');
    const second = seen.desktop.showMessageBox(question);
    await press('Updates', 'No');
    expect(await second).toBe(1);
    const page = await seen.pageTitled('Critical');
    expect(await page.evaluate(() => document.body.textContent)).toContain('<b>broken</b>');
    // With the question answered one page is left: the repeated text has opened none of its own,
    // and the one press below answers both calls.
    await eventually(async () => expect(await seen.client!.pages()).toHaveLength(1));
    await press('Critical', 'OK');
    await Promise.all([first, repeated]);
  });
});
