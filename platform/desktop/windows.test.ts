/*
 * Drives real browser windows through the desktop's interface and checks what pages, log and
 * system get to see. One SeenDesktop with its machine, desktop and log serves all tests, so they
 * depend on their order and on cleaning up after themselves. A running browser takes the next
 * window too, which is why tests of the start first wait until it has ended. Where a start has to
 * be slow, refused or disturbed, a small shell script takes the browser's place through PATH or
 * HKW_BROWSER. Pages and processes react late, so many expectations are repeated until they hold.
 */
import { execFileSync, spawn } from 'node:child_process';
import {
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { delimiter, dirname, join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, afterEach, beforeAll, describe, expect, it, onTestFinished, vi } from 'vitest';
import type { Bridge } from '../../common/channels';
import { findBrowser, rootArguments } from './find-browser';
import { installEdge } from './fixture/edge';
import { Keyboard } from './fixture/keyboard';
import type { Machine } from './fixture/machine';
import { eventually, SeenDesktop } from './fixture/seen-desktop';
import { openInUsersInstance } from './system-browser';
import type { Desktop, DesktopWindow } from './types';

/**
 * Exists only in the pages. Functions given to evaluate run there and can use it, the test's own
 * process can't.
 */
declare const ipc: Bridge;

// The real functions go on working. The spy only records their calls, and lets a test replace a
// single one.
vi.mock(import('./system-browser'), { spy: true });

// Starting a browser takes long on a busy machine.
vi.setConfig({ testTimeout: 90_000 });

let seen: SeenDesktop;
let machine: Machine;
let desktop: Desktop;
let log: SeenDesktop['log'];

beforeAll(async () => {
  seen = await SeenDesktop.start();
  ({ machine, desktop, log } = seen);
});
afterAll(() => seen.stop());

const openWindow = (...options: Parameters<SeenDesktop['openWindow']>) => seen.openWindow(...options);
const pageOf = (window: DesktopWindow) => seen.pageOf(window);
/** As long as it runs, it opens the next window too. */
const earlierBrowserEnds = () => eventually(async () => expect(await seen.isBrowserRunning()).toBe(false));
const latestBrowser = () => join(machine.home, 'application/browser.txt');
/** As if it had served the program last. The machine's own browser lies beside it. */
const preferBrowser = (program: string) => {
  writeFileSync(latestBrowser(), program);
  // Coming first on the PATH leaves the other browsers to be found after it, whereas the tests use
  // HKW_BROWSER to name the only one.
  vi.stubEnv('PATH', `${dirname(program)}${delimiter}${process.env['PATH']}`);
};
/**
 * Call it before the step that closes the window: the event comes once, and a later listener would
 * wait for ever.
 */
const closing = (window: DesktopWindow) =>
  new Promise<void>((resolve) => window.on('closed', () => resolve()));

describe('a window', () => {
  const opened: DesktopWindow[] = [];
  const open = async (...options: Parameters<typeof openWindow>) => {
    const window = await openWindow(...options);
    opened.push(window);
    return window;
  };
  afterEach(() => {
    vi.unstubAllEnvs();
    // The splice empties the list while handing out its windows, so the next test begins with
    // none. Closing a window that a test has closed already does nothing.
    for (const window of opened.splice(0)) window.close();
  });

  // The first test of all: later the program begins with the browser that has served it.
  it('opens in the next browser when the first one may not be steered', async () => {
    const forbidden = mkdtempSync(join(machine.home, 'forbidden-'));
    // The program starts and stays alive, but never answers as a browser would. With exec the
    // sleep takes the place of the shell, so ending that one process leaves nothing behind.
    writeFileSync(join(forbidden, 'chromium'), '#!/bin/sh\nexec sleep 100\n', { mode: 0o755 });
    vi.stubEnv('PATH', `${forbidden}${delimiter}${process.env['PATH']}`);
    const page = await pageOf(await open());
    vi.unstubAllEnvs();
    expect(await page.title()).toBe('Test window');
    expect(log.warn).toHaveBeenCalledWith(expect.stringContaining(forbidden));
  });

  it('shows the common page of the built folder under the title and in the size of the program', async () => {
    const page = await pageOf(await open({}, { target: 'pinpad', tokenLabel: 'a & b' }));
    // The size is that of the page without the frame around it. The platform is what poseAs has
    // put into the page, not that of the machine. In the address, URLSearchParams writes a space
    // as "+" and the "&" of the label as "%26", so the label can't be taken for a further
    // parameter.
    expect(
      await page.evaluate(() => ({
        title: document.title,
        text: document.querySelector('#state')?.textContent,
        size: [innerWidth, innerHeight],
        isOnline: navigator.onLine,
        platform: navigator.platform,
        languages: navigator.languages,
        offered: Object.keys(ipc),
      })),
    ).toEqual({
      title: 'Test window',
      text: 'ready at /?target=pinpad&tokenLabel=a+%26+b',
      size: [700, 500],
      isOnline: true,
      platform: 'Win32',
      languages: ['de-CH', 'fr'],
      offered: ['send', 'invoke', 'recv', 'remove', 'removeAll', 'netstat'],
    });
  });

  it('opens although Escape has stopped its empty page before anybody heard of it', async () => {
    const home = mkdtempSync(join(machine.home, 'stopped-'));
    const browser = join(home, 'browser');
    // A download leaves the same behind: a page without an address.
    const command = `HOME='${home}' exec '${findBrowser()}' "$@" --app=data:application/octet-stream,stopped`;
    writeFileSync(browser, `#!/bin/sh\n${command}\n`, { mode: 0o755 });
    vi.stubEnv('HKW_BROWSER', browser);
    const window = await open();
    vi.unstubAllEnvs();
    // A failed opening doesn't throw: it is logged, closes the window and lets load return as
    // usual. Only this flag tells the difference.
    expect(window.isDestroyed).toBe(false);
    expect(await (await pageOf(window)).title()).toBe('Test window');
  });

  it.each([
    { browser: 'the only browser', choose: (program: string) => vi.stubEnv('HKW_BROWSER', program) },
    { browser: 'the browser that has worked last', choose: preferBrowser },
  ])(
    'opens in $browser although it takes long, as on a busy machine, and so does another one beside it',
    async ({ choose }) => {
      await earlierBrowserEnds();
      const folder = mkdtempSync(join(machine.home, 'slow-'));
      const [browser, begun, free] = ['chromium', 'begun', 'free'].map((name) => join(folder, name)) as [
        string,
        string,
        string,
      ];
      // The script leaves a mark that it was started, then waits for the file "free" before it
      // turns into the real browser. So the test decides how long the start takes.
      const script = `#!/bin/sh\ntouch '${begun}'\nuntil [ -e '${free}' ]; do sleep 0.1; done\nexec '${findBrowser()}' "$@"\n`;
      writeFileSync(browser, script, { mode: 0o755 });
      choose(browser);
      // All tests write to the same log. Without this, an earlier warning would fail the last
      // expectation.
      log.warn.mockClear();
      const openSlowly = async () => {
        // The second window runs the same script again, so the marks of the first run must go. In
        // the first round there are none yet, which force allows.
        for (const file of [begun, free]) rmSync(file, { force: true });
        // The spy has to be there before the opening begins, or it would miss the timers set at
        // its start. They still run as usual.
        const setTimer = vi.spyOn(globalThis, 'setTimeout');
        const opening = open();
        await eventually(() => expect(existsSync(begun)).toBe(true));
        // What a minute brings.
        for (const [run, delayMs = 0, ...args] of setTimer.mock.calls) {
          // Runs at once what would be due after 20 to 60 seconds: a timer of 30,000 ms is called,
          // one of 10 ms or of two minutes is not. None of these may make the program give up a
          // browser that is merely slow.
          if (delayMs >= 20_000 && delayMs <= 60_000) run(...args);
        }
        setTimer.mockRestore();
        writeFileSync(free, '');
        return opening;
      };
      // The first await ends before the second call begins, so the second window opens while the
      // first one is still there.
      const windows = [await openSlowly(), await openSlowly()];
      vi.unstubAllEnvs();
      expect(windows.map(({ isDestroyed }) => isDestroyed)).toEqual([false, false]);
      expect(log.warn).not.toHaveBeenCalled();
    },
  );

  it.each([{ isUpdated: false }, { isUpdated: true }])(
    'opens in Edge, which else begins anew without its pipe; just updated: $isUpdated',
    async ({ isUpdated }) => {
      await earlierBrowserEnds();
      log.warn.mockClear();
      const edge = installEdge(machine.home, { isUpdated });
      onTestFinished(() => {
        if (!isUpdated) return;
        // Chromium's lock is a symbolic link that leads to no file but names the host and the
        // process, such as "my-host-4711". The host's name may have hyphens too, so the number is
        // what follows the last one.
        const lock = readlinkSync(join(machine.home, 'application/browser/SingletonLock'));
        process.kill(Number(lock.split('-').at(-1)));
      });
      vi.stubEnv('HKW_BROWSER', edge);
      const window = await open();
      vi.unstubAllEnvs();
      expect(window.isDestroyed).toBe(false);
      // The program remembers the path it has started, which is the one of the script and not of
      // the browser behind it.
      expect(readFileSync(latestBrowser(), 'utf8')).toBe(edge);
      expect(log.warn).not.toHaveBeenCalled();
    },
  );

  it.each([{ isRunning: false }, { isRunning: true }])(
    "opens in the next browser where a company keeps the first one in its user's profile; running there: $isRunning",
    async ({ isRunning }) => {
      await earlierBrowserEnds();
      const profile = mkdtempSync(join(machine.home, 'users-profile-'));
      const edge = installEdge(machine.home, { profile });
      const lock = join(profile, 'SingletonLock');
      // Looks at the link itself. As the lock leads to no existing file, existsSync would follow
      // it and say false even while the browser runs.
      const isOpen = () => lstatSync(lock, { throwIfNoEntry: false }) !== undefined;
      if (isRunning) {
        const args = [...rootArguments(), '--no-first-run', `--user-data-dir=${profile}`];
        // Being detached, the browser leads a process group of its own. The negative number below
        // ends the whole group, with the processes that the browser has started.
        const users = spawn(findBrowser()!, args, { stdio: 'ignore', detached: true });
        onTestFinished(() => void process.kill(-users.pid!));
        await eventually(() => expect(isOpen()).toBe(true));
      }
      preferBrowser(edge);
      const page = await pageOf(await open());
      vi.unstubAllEnvs();
      expect(await page.title()).toBe('Test window');
      expect(log.warn).toHaveBeenLastCalledWith(expect.stringContaining(edge));
      // The attempt may neither end the browser that the user has open nor leave one running in
      // his profile, so the lock is there exactly when it was before.
      expect(isOpen()).toBe(isRunning);
    },
  );

  it('is not the one of a link that the system hands to the browser while it starts', async () => {
    const browser = join(mkdtempSync(join(machine.home, 'link-')), 'browser');
    const link = 'https://example.org/early';
    // The browser creates this socket when it is ready to take over the windows of later starts
    // with the same profile. The script's background part waits for it, then starts the browser
    // with the arguments of the program. A call that ends with the link exits at once, so that
    // passing the link on to this script opens nothing more.
    const socket = join(machine.home, 'application/browser/SingletonSocket');
    // The first start shows the link alone, and the second one hands the empty page to it.
    const script = `#!/bin/sh
case "$*" in *${link}) exit ;; esac
(until [ -S '${socket}' ]; do sleep 0.1; done; exec '${findBrowser()}' "$@") &
exec '${findBrowser()}' "$@" --app=${link}
`;
    writeFileSync(browser, script, { mode: 0o755 });
    vi.stubEnv('HKW_BROWSER', browser);
    const page = await pageOf(await open());
    vi.unstubAllEnvs();
    expect(await page.title()).toBe('Test window');
    // The link's window can take longer to tell its address.
    await eventually(() => expect(openInUsersInstance).toHaveBeenCalledExactlyOnceWith(browser, link));
    // Only the program's own page may be left: the window of the link has to be gone from this
    // browser.
    await eventually(async () => expect(await seen.client!.pages()).toHaveLength(1));
    // A later test expects that this function was not called at all, so its count has to begin at
    // zero again.
    vi.mocked(openInUsersInstance).mockClear();
  });

  it('loads although somebody presses Escape meanwhile, and takes keys afterwards', async () => {
    const keyboard = new Keyboard();
    // Begins before there is a window and presses every 2 ms, so that some of the presses meet the
    // page while it loads. The window ignores input until then, as Escape would stop the loading.
    const timer = setInterval(() => keyboard.press('Escape'), 2);
    onTestFinished(() => clearInterval(timer));
    const page = await open().then(pageOf);
    clearInterval(timer);
    expect(await page.evaluate(() => document.querySelector('#state')?.textContent)).toBe('ready at /');
    await page.evaluate(() => addEventListener('keydown', ({ key }) => Object.assign(globalThis, { key })));
    // The key is pressed anew with each try, because the window may begin to take keys only after
    // it has told that it is ready.
    await eventually(async () => {
      keyboard.press('a');
      expect(await page.evaluate(() => (globalThis as unknown as { key: string }).key)).toBe('a');
    });
  });

  it('answers a route with the common page, and a missing file or a path out of the folder with nothing', async () => {
    const page = await pageOf(await open());
    // The encoded slash keeps the browser from resolving the two dots itself, so the path reaches
    // the program's answer as it stands. "%zz" is no valid encoding, and decoding it would throw;
    // it has to end as a plain 404 too.
    const statuses = await page.evaluate(() =>
      Promise.all(
        ['/tokens', '/absent.js', '/..%2fcreate.ts', '/%zz.js'].map(
          async (path) => (await fetch(path)).status,
        ),
      ),
    );
    expect(statuses).toEqual([200, 404, 404, 404]);
  });

  it('keeps its title when the page changes it, and takes a new one from the program', async () => {
    const window = await open();
    const page = await pageOf(window);
    const title = () => page.evaluate(() => document.title);
    await page.evaluate(() => {
      document.title = 'Another';
    });
    await eventually(async () => expect(await title()).toBe('Test window'));
    window.setTitle('Newer');
    await eventually(async () => expect(await title()).toBe('Newer'));
  });

  it.each([
    { kind: 'a window', dialog: false, pages: ['first', 'second'] },
    { kind: 'a dialog', dialog: true, pages: ['second'] },
  ])('the "back" button finds in $kind: $pages', async ({ dialog, pages }) => {
    const window = await open({ dialog }, { target: 'first' });
    await window.load({ target: 'second' });
    const session = await (await pageOf(window)).createCDPSession();
    const { entries } = await session.send('Page.getNavigationHistory');
    // A window clears its history with the first load only, which removes the empty page it began
    // with and keeps both later ones. A dialog clears it with every load, so nothing but "second"
    // is left.
    expect(entries.map(({ url }) => new URL(url).searchParams.get('target'))).toEqual(pages);
  });

  it('takes a file that is dropped only where it asks for one', async () => {
    const page = await pageOf(await open());
    // dispatchEvent returns false when a listener has called preventDefault, so true in the result
    // means refused. The events must be cancelable for that, and must bubble, since the listeners
    // sit on the window and not on the place of the drop. The three results stand for dragenter,
    // dragover and drop.
    const isRefused = (selector: string, content: 'file' | 'text') =>
      page.$eval(
        selector,
        (place, kind) => {
          const dataTransfer = new DataTransfer();
          if (kind === 'file') dataTransfer.items.add(new File(['key'], 'key.p12'));
          else dataTransfer.setData('text/plain', 'name');
          const options = { dataTransfer, bubbles: true, cancelable: true };
          return ['dragenter', 'dragover', 'drop'].map(
            (type) => !place.dispatchEvent(new DragEvent(type, options)),
          );
        },
        content,
      );
    await page.evaluate(() =>
      document.body.append(Object.assign(document.createElement('input'), { type: 'file' })),
    );
    expect(await isRefused('body', 'file')).toEqual([true, true, true]);
    expect(await isRefused('body', 'text')).toEqual([false, false, false]);
    expect(await isRefused('input', 'file')).toEqual([false, false, false]);
  });

  it('hides the address of a link of its own from the pointer, and follows it', async () => {
    const page = await pageOf(await open());
    await page.hover('#inside');
    // Moving the pointer over the link takes its href away, so the browser has no address to show.
    // Pressing the mouse button puts it back before the click takes effect, and that is why the
    // click below still leads somewhere.
    expect(await page.$eval('#inside', (link) => link.getAttribute('href'))).toBeNull();
    await page.click('#inside');
    await eventually(async () => expect(await page.evaluate(() => location.pathname)).toBe('/inside'));
  });

  it('returns to its size as a dialog', async () => {
    const window = await open({ dialog: true });
    const page = await pageOf(window);
    const session = await page.createCDPSession();
    const { windowId } = await session.send('Browser.getWindowForTarget');
    // Plays the user who pulls the frame larger. The page reports its new size, and a dialog
    // answers by taking back the one that the program has set, here 700, whatever the user chose.
    await session.send('Browser.setWindowBounds', { windowId, bounds: { width: 900, height: 800 } });
    await eventually(async () => expect(await page.evaluate(() => innerWidth)).toBe(700));
    window.setSize(480, 400);
    await eventually(async () =>
      expect(await page.evaluate(() => [innerWidth, innerHeight])).toEqual([480, 400]),
    );
  });

  it('grows with the user, and returns to its first size when it gets smaller', async () => {
    const page = await pageOf(await open());
    const session = await page.createCDPSession();
    const { windowId } = await session.send('Browser.getWindowForTarget');
    const resize = async (width: number, height: number) => {
      await session.send('Browser.setWindowBounds', { windowId, bounds: { width, height } });
      await eventually(async () => {
        const size = await page.evaluate(() => [innerWidth, innerHeight]);
        // Width and height each have the first size as their lower limit: 900 by 800 stays as it
        // is, while 600 by 650 becomes 700 by 650.
        expect(size).toEqual([Math.max(width, 700), Math.max(height, 500)]);
      });
    };
    await resize(900, 800);
    await resize(600, 650);
  });

  it('opens in the middle of the screen that it lies on', async () => {
    const window = await open();
    const page = await pageOf(window);
    // As on a screen that stands to the right of the first one, and has a bar at its top.
    await page.evaluate(() => {
      const place = { availLeft: 1400, availTop: 40, availWidth: 1000, availHeight: 700 };
      for (const [name, value] of Object.entries(place)) Object.defineProperty(screen, name, { value });
    });
    window.center();
    // The window measures 700 by 500. That leaves (1000 - 700) / 2 = 150 at its left and (700 -
    // 500) / 2 = 100 above it, counted from where the free part of the screen begins and not from
    // zero.
    await eventually(async () =>
      expect(await page.evaluate(() => [screenX, screenY])).toEqual([1400 + 150, 40 + 100]),
    );
  });

  it('leaves no part of itself below a small screen, also when it gets a larger page', async () => {
    const window = await open();
    const page = await pageOf(window);
    // As on a notebook whose user has everything at 150 percent.
    await page.evaluate(() => {
      for (const [name, value] of Object.entries({ availWidth: 650, availHeight: 450 })) {
        Object.defineProperty(screen, name, { value });
      }
    });
    const place = () => page.evaluate(() => [screenX, screenY, outerWidth, outerHeight]);
    window.center();
    // 700 by 500 is too large in both directions, so the window shrinks to the screen and begins
    // at its corner. Of the later 900 by 400 only the width is cut, which gives 650 by 400.
    await eventually(async () => expect(await place()).toEqual([0, 0, 650, 450]));
    window.setSize(900, 400);
    await eventually(async () => expect(await place()).toEqual([0, 0, 650, 400]));
  });

  it.each([
    { way: 'the page', close: (page: Page) => page.evaluate(() => window.close()) },
    { way: 'its frame', close: (page: Page) => page.close() },
  ])('tells the program once when $way closes it', async ({ close }) => {
    const window = await open();
    const told = vi.fn();
    window.on('closed', told);
    const closed = closing(window);
    // The page can be gone before the call that closes it has its answer. That call then fails,
    // which is no failure of the test.
    await close(await pageOf(window)).catch(() => undefined);
    await closed;
    // The window is marked as destroyed by now, so this second call has to return without telling
    // anybody again.
    window.close();
    expect(told).toHaveBeenCalledOnce();
    expect(window.isDestroyed).toBe(true);
  });

  it('opens again after its browser was killed', async () => {
    const window = await open();
    const closed = closing(window);
    // The crash ends the very process that should answer the command, so its error is ignored. The
    // window learns of the end by the lost connection and closes itself.
    const browserProcess = await (await pageOf(window)).browser().target().createCDPSession();
    await browserProcess.send('Browser.crash').catch(() => undefined);
    await closed;
    expect(log.warn).toHaveBeenCalledWith(expect.stringContaining('The browser ended'));
    expect(await (await pageOf(await open())).evaluate(() => document.title)).toBe('Test window');
  });

  it('opens in a new browser soon when the system has cleaned away what leads to the running one', async () => {
    await open();
    // What lies in the profile is only a link to the socket in a temporary folder. With that
    // folder removed the link leads nowhere, and a new start can't reach the browser that still
    // runs.
    const socket = readlinkSync(join(machine.home, 'application/browser/SingletonSocket'));
    rmSync(dirname(socket), { recursive: true });
    const setTimer = vi.spyOn(globalThis, 'setTimeout');
    const opening = open({ title: 'Next' });
    await eventually(() => {
      // As long as no timer of 30 seconds has been set, find gives undefined and taking it apart
      // throws, so eventually tries again. Once it is there, its work is done at once instead of
      // after half a minute.
      const [run] = setTimer.mock.calls.find(([, delayMs]) => delayMs === 30_000)!;
      run();
    });
    setTimer.mockRestore();
    expect(await (await pageOf(await opening)).evaluate(() => document.title)).toBe('Next');
  });

  it('opens again right after the last one has closed', async () => {
    // Nothing waits for the browser to end here, so the next window may meet one that is just
    // going.
    (await open()).close();
    const window = await open({ title: 'Next' });
    expect(await (await pageOf(window)).evaluate(() => document.title)).toBe('Next');
  });
});

describe('the bridge', () => {
  let window: DesktopWindow;
  let page: Page;
  beforeAll(async () => {
    window = await openWindow({}, { target: 'first' });
    page = await pageOf(window);
  });
  afterAll(() => window.close());

  it('answers an invocation, and fails it with the text of the error or for want of a handler', async () => {
    // The tests below handle the same channel again, and each new handler has to take the place of
    // the one before.
    desktop.handle('main', async (data, sender) => {
      if (data === undefined) throw new Error('Argument not found');
      return { data, isOwn: sender === window };
    });
    // Turns both outcomes into plain values. A rejected promise would fail evaluate itself, and
    // the text of the error could not be compared as directly.
    const ask = (channel: string, data?: unknown) =>
      page.evaluate(
        (name, value) =>
          ipc.invoke(name as 'main', value).then(
            (answer) => ({ answer }),
            (error: Error) => ({ error: error.message }),
          ),
        channel,
        data,
      );
    expect(await ask('main', { a: [1, 'ü'] })).toEqual({ answer: { data: { a: [1, 'ü'] }, isOwn: true } });
    expect(await ask('main')).toEqual({ error: 'Argument not found' });
    expect(await ask('cert-profile', 1)).toEqual({ error: 'No handler for "cert-profile"' });
    expect(await ask('render', 1)).toEqual({ error: 'Invalid Channel' });
  });

  it('keeps a late answer from the page loaded meanwhile', async () => {
    // Keeps the invocations open: the handler leaves the way to answer here, for the first page at
    // 0 and for the second at 1.
    const answers: ((value: string) => void)[] = [];
    desktop.handle('main', () => new Promise((resolve) => answers.push(resolve)));
    const reloaded = await openWindow({}, { target: 'early' });
    // The void keeps evaluate from waiting for the answer, which is given only after this page has
    // gone.
    await (await pageOf(reloaded)).evaluate(() => void ipc.invoke('main', 1));
    await eventually(() => expect(answers).toHaveLength(1));
    await reloaded.load({ target: 'late' });
    // A page in the middle of a navigation can fail such a call. It then counts as not found yet,
    // and not as an error.
    const search = (page: Page) => page.evaluate(() => location.search).catch(() => '');
    const latePage = await seen.findPage(async (page) => (await search(page)) === '?target=late');
    const answer = latePage.evaluate(() => ipc.invoke('main', 2));
    await eventually(() => expect(answers).toHaveLength(2));
    // The answer for the page that has gone is given first. If the second page took any answer
    // that arrives, it would get the wrong text here.
    answers[0]!('for the first page');
    answers[1]!('for the second page');
    expect(await answer).toBe('for the second page');
    reloaded.close();
  });

  it('carries 14 MB of text both ways unharmed', async () => {
    desktop.handle('main', (data) => data);
    // The page itself compares the texts, so only true or false has to travel back by evaluate,
    // and the bridge alone carries the long text.
    const isSame = await page.evaluate(async () => {
      // One piece has 22 UTF-16 units, as the key counts for two, so 700,000 of them make 15.4
      // million. Quotes and the backslash need escaping in JSON, U+2028 is a line end to some
      // parsers, and a cut between the two units of the key would damage it.
      const text = 'Zertifikat "ß" \\ \u2028 🔑 '.repeat(700_000);
      return text.length > 14_000_000 && (await ipc.invoke('main', text)) === text;
    });
    expect(isSame).toBe(true);
  });

  it('brings one-way messages with their sender, on its own channels only', async () => {
    const second = await openWindow({}, { target: 'second' });
    const heard: unknown[] = [];
    const stops = (['pin', 'netstat'] as const).map((channel) =>
      desktop.listen(channel, (data, sender) => heard.push([channel, data, sender === second])),
    );
    // Each page sends its own query, which shows who has spoken independently of the sender that
    // the listener is given. Two heard messages from each of the two pages make the four expected
    // below.
    const speak = async (speaker: DesktopWindow) =>
      (await pageOf(speaker)).evaluate(() => {
        ipc.send('sign-in' as 'pin', 'dropped');
        ipc.send('pin', location.search);
        ipc.netstat('online');
      });
    await speak(window);
    await speak(second);
    await eventually(() => expect(heard).toHaveLength(4));
    expect(heard).toEqual([
      ['pin', '?target=first', false],
      ['netstat', 'online', false],
      ['pin', '?target=second', true],
      ['netstat', 'online', true],
    ]);
    for (const stop of stops) stop();
    await speak(window);
    expect(heard).toHaveLength(4);
    second.close();
  });

  it('pushes to the callbacks of a channel until they are removed', async () => {
    await page.evaluate(() => {
      const heard: unknown[] = [];
      // Has a name because remove must be given the very function that recv got. The callback
      // after it is registered on the same channel and has to survive the removal.
      const removed = () => heard.push('removed');
      ipc.recv('recvpin', removed);
      ipc.recv('recvpin', (...args) => heard.push(args));
      ipc.remove('recvpin', removed);
      ipc.recv('notify', () => heard.push('all removed'));
      ipc.removeAll('notify');
      Object.assign(globalThis, { heard });
    });
    // Sent before the other message, so a callback that was still there would put its entry in
    // front, and the list below would not match. The JSON text of the second message has to arrive
    // as text, not as an object.
    window.send('notify');
    window.send('recvpin', '{"message":"CKR_PIN_INCORRECT"}', 65536);
    await eventually(async () => {
      const heard = await page.evaluate(() => (globalThis as unknown as { heard: unknown[] }).heard);
      expect(heard).toEqual([['{"message":"CKR_PIN_INCORRECT"}', 65536]]);
    });
  });
});

describe('what leaves a window', () => {
  let leaving: DesktopWindow;
  let page: Page;
  // Sets both variables anew, because a test below closes the window to change the browser. The
  // closing at the end reads them only then, and so gets the latest window.
  const openAnother = async () => {
    leaving = await openWindow();
    page = await pageOf(leaving);
  };
  beforeAll(openAnother);
  afterAll(() => leaving.close());

  it.each([
    {
      kind: 'a link to another site',
      act: () => document.querySelector<HTMLElement>('#elsewhere')!.click(),
      to: 'elsewhere',
    },
    {
      kind: 'a link to a new window',
      act: () => document.querySelector<HTMLElement>('#another')!.click(),
      to: 'another',
    },
    {
      kind: 'a script that opens a window',
      act: () => void window.open('https://example.org/script'),
      to: 'script',
    },
  ])('opens $kind in the system browser and stays where it is', async ({ act, to }) => {
    await page.evaluate(act);
    await eventually(() => expect(machine.openedLinks()).toContain(`https://example.org/${to}`));
    // The page has not moved to the link, and the count below shows that the browser has kept no
    // second page for it either.
    expect(await page.evaluate(() => document.querySelector('#state')?.textContent)).toBe('ready at /');
    expect(await seen.client!.pages()).toHaveLength(1);
  });

  const save = (content: string) =>
    page.evaluate((text) => {
      // A link with a download name that points to a blob: the way in which a page offers a file
      // that it has made itself.
      const href = URL.createObjectURL(new Blob([text]));
      Object.assign(document.createElement('a'), { href, download: 'key.p12' }).click();
    }, content);

  it('is no link within the windows, whatever keys the user holds', async () => {
    // With this key held, the browser opens a link in a tab of its own, past the page. The program
    // has to close such a tab, and as its address belongs to the program, the system browser may
    // not get it.
    await page.keyboard.down('Control');
    await page.click('#inside');
    await page.keyboard.up('Control');
    await eventually(() =>
      expect(log.debug).toHaveBeenCalledWith(expect.stringMatching(/nobody asked.*inside/)),
    );
    await eventually(async () => expect(await seen.client!.pages()).toHaveLength(1));
    expect(openInUsersInstance).not.toHaveBeenCalled();
  });

  it('is a new window of the browser that its user opens by the icon, where the system shows him ours', async () => {
    leaving.close();
    await earlierBrowserEnds();
    // Laid out like an application on a Mac. The script only hands its arguments on to the real
    // browser.
    const browser = join(machine.home, 'Applications/Browser.app/Contents/MacOS/Browser');
    mkdirSync(dirname(browser), { recursive: true });
    writeFileSync(browser, `#!/bin/sh\nexec '${findBrowser()}' "$@"\n`, { mode: 0o755 });
    vi.stubEnv('HKW_BROWSER', browser);
    await openAnother();
    vi.unstubAllEnvs();
    // Skips the real function for one call, so that no further browser starts on the machine.
    vi.mocked(openInUsersInstance).mockResolvedValueOnce();
    const profile = `--user-data-dir=${join(machine.home, 'application/browser')}`;
    // A second start with the same profile passes its request to the running browser and ends.
    // What appears is a window without a link, hence the undefined below.
    execFileSync(browser, [profile, ...rootArguments()], { stdio: 'ignore' });
    await eventually(() => expect(openInUsersInstance).toHaveBeenCalledExactlyOnceWith(browser, undefined));
    await eventually(async () => expect(await seen.client!.pages()).toHaveLength(1));
    vi.mocked(openInUsersInstance).mockClear();
  });

  it('saves a made file among the downloads, says where it is and spares an earlier one of the same name', async () => {
    const notify = vi.spyOn(desktop, 'createNotification');
    for (const content of ['first', 'second']) {
      await save(content);
      const folder = join(machine.home, 'Downloads');
      const contents = () => readdirSync(folder).map((name) => readFileSync(join(folder, name), 'utf8'));
      // The folder may not be there yet, and reading it would throw. Waiting for the content
      // before the next round makes sure that the second file finds the first one in its place.
      await eventually(() => expect(existsSync(folder) && contents()).toContain(content));
    }
    // The later file gets the number but comes first when sorted, since a space stands before a
    // dot. The notices below are in the order of saving instead.
    const names = () => readdirSync(join(machine.home, 'Downloads')).sort();
    await eventually(() => expect(names()).toEqual(['key (1).p12', 'key.p12']));
    const body = join(machine.home, 'Downloads');
    await eventually(() =>
      expect(notify.mock.calls).toEqual([[{ title: 'key.p12', body }], [{ title: 'key (1).p12', body }]]),
    );
  });

  it('names a made file that could not be saved', async () => {
    const notify = vi.spyOn(desktop, 'createNotification');
    // The method is still spied on from the test before, and spying again gives the same spy with
    // its old calls.
    notify.mockClear();
    const downloads = join(machine.home, 'Downloads');
    rmSync(downloads, { recursive: true, force: true });
    // A plain file now bears the name of the folder, so nothing can be saved into it. It is
    // removed at the end, or later downloads would fail as well.
    writeFileSync(downloads, 'No folder');
    await save('lost');
    await eventually(() => expect(notify.mock.calls).toEqual([[{ title: 'Not saved', body: 'key.p12' }]]));
    rmSync(downloads);
  });
});

it.each([
  {
    policy: 'nobody may see into its pages',
    targets: [{ targetId: 'p', type: 'page', url: 'data:text/html,<title>%20</title>', attached: false }],
    reason: 'Its pages may not be steered',
  },
  {
    policy: 'everybody signs in first',
    targets: [{ targetId: 'p', type: 'browser_ui', url: 'chrome://profile-picker/?startup', attached: true }],
    reason: 'It asks for a sign-in first',
  },
  {
    policy: 'nobody may steer it',
    complaint: 'DevTools remote debugging is disallowed by the system admin.',
    reason: 'DevTools remote debugging is disallowed by the system admin.',
  },
])('a browser whose company says that $policy is given up soon', async ({ targets, complaint, reason }) => {
  await earlierBrowserEnds();
  const browser = join(mkdtempSync(join(machine.home, 'company-')), 'browser');
  const standIn = join(import.meta.dirname, 'fixture/closed-browser.mjs');
  // With a complaint, the script prints it as an error and stays alive, so the text itself has to
  // be noticed and not an exit. Otherwise a small program is started, which gets the pages it has
  // to report as JSON in its environment.
  const command = complaint
    ? `echo '${complaint}' >&2; exec sleep 300`
    : `TARGETS='${JSON.stringify(targets)}' exec '${process.execPath}' '${standIn}'`;
  writeFileSync(browser, `#!/bin/sh\n${command}\n`, { mode: 0o755 });
  vi.stubEnv('HKW_BROWSER', browser);
  // The limit of 90 seconds for a test is shorter than the two minutes a lone browser is given, so
  // the test also fails if the program waits for them to pass.
  const window = desktop.openWindow({ title: 'Test window', width: 700, height: 500 });
  // The only browser has two minutes otherwise.
  await window.load();
  vi.unstubAllEnvs();
  expect(window.isDestroyed).toBe(true);
  expect(log.warn).toHaveBeenLastCalledWith(`${browser} opens no window: ${reason}`);
});

it('without a browser, a window closes, a message box counts as closed, and a notice tells why', async () => {
  await earlierBrowserEnds();
  vi.stubEnv('HKW_BROWSER', '/absent');
  const notify = vi.spyOn(desktop, 'createNotification');
  const window = desktop.openWindow({ title: 'Test window', width: 700, height: 500 });
  // Listens before the load, because the window closes while that is still under way.
  const closed = closing(window);
  await window.load();
  await closed;
  expect(log.error).toHaveBeenLastCalledWith(expect.stringContaining('No browser of the Chromium family'));
  // The answer is the place of a button in the list, so 1 is "No". Without a window to ask in, the
  // box must still give an answer, or its caller would wait for ever.
  expect(
    await desktop.showMessageBox({ type: 'info', title: 'Ask', message: '?', buttons: ['Yes', 'No'] }),
  ).toBe(1);
  expect(notify).toHaveBeenLastCalledWith({ title: 'No browser', body: 'Install one' });
  vi.unstubAllEnvs();
  // The failure may not last: as soon as a browser can be found again, the same desktop opens
  // windows as before.
  expect(await (await pageOf(await openWindow())).title()).toBe('Test window');
});
