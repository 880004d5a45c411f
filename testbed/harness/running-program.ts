import { type ChildProcessByStdio, spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import type { Readable } from 'node:stream';
import puppeteer, { type Browser, type Page } from 'puppeteer-core';
import { findBrowser } from '../../platform/desktop/find-browser';

const root = join(import.meta.dirname, '../..');

export interface RunningProgram {
  /** The exit code. */
  exit: Promise<number>;
  /** Its output goes away first, as when a terminal closes. */
  quit(): void;
  /** What it has written so far. */
  output(): string;
  /** The page of a window, found by its `target`; the main window has none. Fails while it isn't open or takes no input yet. */
  page(target?: string): Promise<Page>;
}

/**
 * Puts a browser where a Mac has them. Its windows also answer an ordinary debugging client. BROWSER_ARGUMENTS in the
 * environment are for it too.
 */
export function installBrowser(name: string): string {
  const program = join(homedir(), `Applications/${name}.app/Contents/MacOS/${name}`);
  mkdirSync(dirname(program), { recursive: true });
  writeFileSync(
    program,
    `#!/bin/sh\nexec '${findBrowser()}' --remote-debugging-port=0 --force-prefers-reduced-motion $BROWSER_ARGUMENTS "$@"\n`,
  );
  chmodSync(program, 0o755);
  return program;
}

/** The built program as `npm start` runs it, on the screen, bus and home of the environment. */
export function startProgram(...args: string[]): RunningProgram {
  const child = spawn(process.execPath, ['dist/main/main.js', ...args], {
    cwd: root,
    stdio: ['ignore', 'pipe', 'pipe'],
    env: {
      ...process.env,
      NODE_ENV: 'development',
      HKW_PLATFORM: 'mac',
      HKW_ENABLE_DEVTOOL: 'false',
      HKW_BROWSER: installBrowser('Browser'),
      PATH: [join(root, 'testbed/mac-tools'), process.env['PATH']].join(delimiter),
    },
  });
  return watchProgram(child);
}

/** The program whose process this is, with a browser from `installBrowser`. */
export function watchProgram(child: ChildProcessByStdio<null, Readable, Readable>): RunningProgram {
  let output = '';
  for (const stream of [child.stdout, child.stderr]) {
    stream.setEncoding('utf8').on('data', (text) => {
      output += text;
    });
  }

  let client: Browser | undefined;
  const connect = async (): Promise<Browser> => {
    if (client?.connected) return client;
    const port = readFileSync(join(homedir(), '.halvern-keyward/browser/DevToolsActivePort'), 'utf8');
    client = await puppeteer.connect({
      browserURL: `http://127.0.0.1:${port.split('\n', 1)}`,
      defaultViewport: null,
    });
    return client;
  };
  return {
    exit: once(child, 'exit').then(([code]) => code),
    quit() {
      child.stdout.destroy();
      child.stderr.destroy();
      child.kill();
    },
    output: () => output,
    async page(target) {
      const pages = await (await connect()).pages();
      const isWanted = (page: Page) =>
        page.url().startsWith('http') && new URL(page.url()).searchParams.get('target') === (target ?? null);
      const page = pages.find(isWanted);
      if (!page) throw new Error(`No such window among ${pages.map((other) => other.url())}`);
      if (!(await takesInput(page))) throw new Error('The window is still deaf to mouse and keys');
      return page;
    },
  };
}

/** Until it has loaded, a window ignores whatever the user does there. */
async function takesInput(page: Page): Promise<boolean> {
  await page.evaluate(() => {
    window.addEventListener('mousemove', () => document.body.setAttribute('data-heard', ''), { once: true });
  });
  for (const place of [1, 2]) await page.mouse.move(place, place);
  return page.evaluate(() => document.body.hasAttribute('data-heard'));
}
