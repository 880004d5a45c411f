import { type ChildProcess, spawn } from 'node:child_process';
import { mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Writable } from 'node:stream';
import type { Browser, Page, Target } from 'puppeteer-core';
import { prepareProfile, stateOf } from './browser-profile';
import { findBrowsers, rootArguments } from './find-browser';
import { BLANK_PAGE, onRefusal, Refusal, watchFirstPage } from './first-page';
import { ORIGIN } from './page-server';
import { isMacApplication, openInUsersInstance } from './system-browser';
import type { DesktopLog } from './types';

/** The browser goes on from the first of these addresses to another one, sometimes before it tells of the window. */
const NEW_WINDOW = /^\w+:\/\/(newtab|new-tab-page[\w-]*)\/?$/;
const OPEN_TIMEOUT_MS = 30_000;
/** For a browser that has worked before, or beside which there is none to try: on a busy machine it takes long. */
const LONG_OPEN_TIMEOUT_MS = 120_000;
/** On a busy machine the browser writes for long what the pages have stored. */
const CLOSE_TIMEOUT_MS = 20_000;

const ARGUMENTS = [
  '--remote-debugging-pipe',
  '--no-first-run',
  '--no-default-browser-check',
  '--noerrdialogs',
  '--hide-crash-restore-bubble',
  '--disable-gpu',
  // Each window gets its size when it has something to show: until then it is a speck, not an empty sheet.
  '--window-size=1,1',
  // Each line on a page's console names its callers. Without this the browser reads their whole script a second time.
  '--js-flags=--no-enable-lazy-source-positions',
  '--disable-sync',
  '--disable-extensions',
  '--disable-component-update',
  '--disable-background-mode',
  '--disable-background-networking',
  '--disable-background-timer-throttling',
  '--disable-backgrounding-occluded-windows',
  '--disable-renderer-backgrounding',
  // The last one signs the windows' profile in with the user's Windows account, and says so above the first of them.
  '--disable-features=Translate,MediaRouter,OptimizationHints,msImplicitSignin',
  // On Windows the browser would start itself anew and lose its pipe: Edge where the system doesn't know the program
  // yet, and all of them where the program has an administrator's rights.
  '--edge-skip-compat-layer-relaunch',
  '--do-not-de-elevate',
  // The windows keep no secrets in the browser, so it must not ask for a keyring.
  '--password-store=basic',
  '--use-mock-keychain',
  // The main process answers every request of a page. All others end at a proxy that can't exist.
  '--proxy-server=http://127.0.0.1:1',
  '--proxy-bypass-list=<-loopback>',
];

export interface ChromiumOptions {
  /** The folder of the browser's profile, or nothing while another instance may be using it. */
  profile(): string | undefined;
  /** The file that names the program of the latest window. */
  memory: string;
  log: DesktopLog;
  /** A window has saved a file. An application window has no place where the browser would say so. */
  onSaved(path: string): void;
  /** A window wanted to save this file, and there is none: the disk is full, for instance. */
  onUnsaved(name: string): void;
  /** The browser has ended with windows open. */
  onGone(): void;
  /** No browser is installed that opens a window. */
  onUnusable(): void;
  /** Opens a local port for ordinary debugging clients. */
  debuggingPort?: boolean;
}

/**
 * The browser process behind the windows. It starts with the first window, ends with the last one, and starts
 * again when it is gone.
 */
export class Chromium {
  private browser: Browser | undefined;
  private openings: Promise<unknown> = Promise.resolve();
  private awaited: ((target: Target) => void) | undefined;
  private pageCount = 0;
  private temporaryProfile: string | undefined;
  /** The end of the latest browser process, once it is asked for or has begun. */
  private ending: Promise<void> = Promise.resolve();

  constructor(private readonly options: ChromiumOptions) {}

  /** A new application window with an empty page. */
  openPage(): Promise<Page> {
    const opening = this.openings.then(async () => {
      const page = (await this.openInRunningBrowser()) ?? (await this.launch());
      this.pageCount++;
      const browser = page.browser();
      page.once('close', () => {
        if (browser !== this.browser || --this.pageCount > 0) return;
        this.openings = this.openings.then(() => (this.pageCount === 0 ? this.close() : undefined));
      });
      return page;
    });
    this.openings = opening.catch(() => undefined);
    return opening;
  }

  /** Waits for openings and closings that are under way. */
  async settled(): Promise<void> {
    await this.openings;
    await this.ending;
  }

  /** Ends the browser in order, so that it writes what the pages have stored. */
  async close(): Promise<void> {
    const { browser } = this;
    if (browser) {
      this.browser = undefined;
      this.ending = this.end(browser);
      // The library's own way kills a browser that ends by itself meanwhile, and that one still writes. Nobody waits
      // for the answer, which may never come.
      browser
        .target()
        .createCDPSession()
        .then((session) => session.send('Browser.close'))
        .catch(() => undefined);
    }
    await this.ending;
  }

  /** Ends the browser at once; for the last moment of the program. */
  kill(): void {
    kill(this.browser?.process());
    this.browser = undefined;
    this.removeTemporaryProfile();
  }

  /** Companies forbid some browsers to be steered, each by a policy of its own. */
  private async launch(): Promise<Page> {
    const installed = withoutSecondNames(findBrowsers());
    const latest = this.recall();
    const isLatest = (program: string) => program === latest;
    const programs = [...installed.filter(isLatest), ...installed.filter((program) => !isLatest(program))];
    let reason = 'No browser of the Chromium family was found. Install one, or name it in HKW_BROWSER.';
    for (const program of programs) {
      try {
        const isPatient = program === latest || program === programs.at(-1);
        const starting = this.start(program, isPatient ? LONG_OPEN_TIMEOUT_MS : OPEN_TIMEOUT_MS);
        const page = await starting.catch((error) => {
          if (error instanceof Refusal || program !== programs[0]) throw error;
          // At its first start after an update a browser ends, and begins anew without its pipe. The new one holds the
          // profile, for a moment at least.
          this.options.log.debug(`${program} has ended, and gets another try: ${error.message}`);
          this.giveUp();
          return this.start(program, OPEN_TIMEOUT_MS, () => this.createTemporaryProfile());
        });
        if (program !== latest) this.remember(program);
        return page;
      } catch (error) {
        reason = `${program} opens no window: ${(error as Error).message}`;
        this.options.log.warn(reason);
        this.giveUp();
      }
    }
    this.options.onUnusable();
    throw new Error(reason);
  }

  private recall(): string | undefined {
    try {
      return readFileSync(this.options.memory, 'utf8');
    } catch {
      return undefined;
    }
  }

  /** To find out that a browser may not be steered can take long. */
  private remember(program: string): void {
    try {
      writeFileSync(this.options.memory, program);
    } catch (error) {
      this.options.log.debug(`The next start looks for a browser anew: ${(error as Error).message}`);
    }
  }

  /** Ends a browser that runs but opens no window. The next one uses its profile. */
  private giveUp(): void {
    const { browser } = this;
    if (!browser) return;
    this.browser = undefined;
    kill(browser.process());
    this.ending = this.end(browser);
  }

  private async start(
    program: string,
    timeout: number,
    findProfile = () => this.options.profile() ?? this.createTemporaryProfile(),
  ): Promise<Page> {
    await this.ending;
    const patience = new AbortController();
    const { signal } = patience;
    const timer = setTimeout(() => patience.abort(new Refusal('It does not answer')), timeout);
    const stopListening = onRefusal(program, (reason) => patience.abort(reason));
    const givenUp = new Promise<never>((_, reject) =>
      signal.addEventListener('abort', () => reject(signal.reason)),
    );
    try {
      return await Promise.race([this.openFirstPage(program, findProfile(), signal), givenUp]);
    } finally {
      clearTimeout(timer);
      stopListening();
    }
  }

  /** The signal ends the browser. */
  private async openFirstPage(executablePath: string, profile: string, signal: AbortSignal): Promise<Page> {
    // It takes as long to load as all the rest, and a start that only hands over an address needs no window.
    const { launch } = await import('puppeteer-core');
    prepareProfile(profile);
    const untouched = stateOf(profile);
    const args = [...ARGUMENTS, `--user-data-dir=${profile}`, `--app=${BLANK_PAGE}`, ...rootArguments()];
    if (this.options.debuggingPort) args.push('--remote-debugging-port=0');
    const browser = await launch({
      executablePath,
      args,
      pipe: true,
      ignoreDefaultArgs: true,
      defaultViewport: null,
      waitForInitialPage: false,
      handleSIGINT: false,
      handleSIGTERM: false,
      handleSIGHUP: false,
      timeout: 0,
      protocolTimeout: 0,
      signal,
    });
    this.browser = browser;
    this.pageCount = 0;
    browser.once('disconnected', () => {
      if (this.browser !== browser) return;
      this.browser = undefined;
      this.ending = this.end(browser);
      if (this.pageCount > 0) this.options.onGone();
    });
    const opened = Promise.race([
      browser.waitForTarget((target) => target.url() === BLANK_PAGE, { timeout: 0 }),
      exited(browser.process()).then(() => undefined),
    ]);
    const [first] = await Promise.all([
      opened,
      this.watchDownloads(browser).then(() => watchFirstPage(browser, opened)),
    ]);
    if (!first) throw new Error('The browser ended at its start');
    if (stateOf(profile) === untouched) {
      // It is the user's own one then, and nobody may kill a browser that writes there.
      await this.close();
      throw new Refusal('It runs in another profile');
    }
    browser.on('targetcreated', (target) => this.onTarget(target));
    // A link can come first.
    for (const target of browser.targets()) if (target !== first) this.onTarget(target);
    return pageOf(first);
  }

  private async watchDownloads(browser: Browser): Promise<void> {
    const session = await browser.target().createCDPSession();
    const names = new Map<string, string>();
    session.on('Browser.downloadWillBegin', ({ guid, suggestedFilename }) => {
      names.set(guid, suggestedFilename);
    });
    session.on('Browser.downloadProgress', ({ guid, state, filePath }) => {
      if (state === 'completed' && filePath) this.options.onSaved(filePath);
      if (state === 'canceled') this.options.onUnsaved(names.get(guid) ?? '');
      if (state !== 'inProgress') names.delete(guid);
    });
    await session.send('Browser.setDownloadBehavior', { behavior: 'default', eventsEnabled: true });
  }

  /** Started again with the same profile, the browser opens the window in its running process and ends. */
  private async openInRunningBrowser(): Promise<Page | undefined> {
    const { browser } = this;
    const running = browser?.process();
    if (!browser?.connected || !running) return undefined;
    const args = running.spawnargs.slice(1).filter((arg) => !arg.startsWith('--remote-debugging-port'));
    const starter = spawn(running.spawnfile, args, {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
      detached: process.platform !== 'win32',
    });
    // Where the second start finds nobody to hand over to, it becomes a browser of its own, which only the end of its pipe
    // ends: nobody could use the profile any more. On Windows no files lead to the running one, which could get lost.
    if (process.platform !== 'win32') (starter.stdio[3] as Writable).end();
    const disconnected = new Promise<undefined>((resolve) =>
      browser.once('disconnected', () => resolve(undefined)),
    );
    const failed = new Promise<undefined>((resolve) => starter.once('error', () => resolve(undefined)));
    const arrived = new Promise<Target>((resolve) => {
      this.awaited = resolve;
    });
    // The start itself takes long on a busy machine. Once it has ended, the window is there soon, or never.
    const late = exited(starter).then(() => wait(OPEN_TIMEOUT_MS));
    const target = await Promise.race([arrived, disconnected, failed, late, wait(LONG_OPEN_TIMEOUT_MS)]);
    this.awaited = undefined;
    if (target) return pageOf(target);
    // Without a running process to hand over to, the second start would have become a browser of its own.
    kill(starter);
    await this.close();
    return undefined;
  }

  private onTarget(target: Target): void {
    if (!isPage(target)) return;
    if (this.awaited && target.url() === BLANK_PAGE) {
      this.awaited(target);
      this.awaited = undefined;
      return;
    }
    const { log } = this.options;
    const url = target.url();
    const browser = target.browser().process()?.spawnfile ?? '';
    // With some keys held, a link within a window opens another one.
    const isLink = /^(https?|file):/.test(url) && !url.startsWith(ORIGIN);
    // Who clicks on the browser's icon on a Mac gets the instance that runs already.
    const isUsersWindow = isMacApplication(browser) && NEW_WINDOW.test(url);
    if (browser && (isLink || isUsersWindow)) {
      openInUsersInstance(browser, isLink ? url : undefined).catch((error) =>
        log.warn(`The user's own browser did not open: ${error.message}`),
      );
    }
    // A window that the program did not ask for, such as one of the browser's own shortcuts opens.
    log.debug(`A window that nobody asked for is closed: ${url}`);
    target
      .page()
      .then((page) => page?.close())
      .catch(() => undefined);
  }

  /** Waits for the process, and uses force only when it hangs. */
  private async end(browser: Browser): Promise<void> {
    const browserProcess = browser.process();
    await Promise.race([exited(browserProcess), wait(CLOSE_TIMEOUT_MS)]);
    kill(browserProcess);
    this.removeTemporaryProfile();
  }

  private createTemporaryProfile(): string {
    // That of a browser that did not start.
    this.removeTemporaryProfile();
    this.temporaryProfile = mkdtempSync(join(tmpdir(), 'keyward-'));
    return this.temporaryProfile;
  }

  private removeTemporaryProfile(): void {
    if (!this.temporaryProfile) return;
    try {
      rmSync(this.temporaryProfile, { recursive: true, force: true });
    } catch (error) {
      // A browser that was killed can still be writing.
      this.options.log.debug(`A temporary profile stays behind: ${(error as Error).message}`);
    }
    this.temporaryProfile = undefined;
  }
}

/** Many a program lies in several folders of PATH. */
function withoutSecondNames(programs: string[]): string[] {
  const files = programs.map((program) => realpathSync(program));
  return programs.filter((_, index) => files.indexOf(files[index]!) === index);
}

const isPage = (target: Target) => target.type() === 'page' && !target.url().startsWith('devtools:');

async function pageOf(target: Target): Promise<Page> {
  const page = await target.page();
  if (!page) throw new Error('The window closed while it was opening');
  return page;
}

function exited(child: ChildProcess | null): Promise<void> {
  return new Promise((resolve) => {
    if (!child || child.exitCode !== null || child.signalCode !== null) resolve();
    else child.once('exit', () => resolve());
  });
}

/** Ends a process with all it has started: it leads a group of its own. */
function kill(child: ChildProcess | null | undefined): void {
  if (!child?.pid) return;
  try {
    if (process.platform === 'win32') child.kill('SIGKILL');
    else process.kill(-child.pid, 'SIGKILL');
  } catch {
    // It has ended already.
  }
}

function wait(milliseconds: number): Promise<undefined> {
  return new Promise((resolve) => setTimeout(resolve, milliseconds, undefined).unref());
}
