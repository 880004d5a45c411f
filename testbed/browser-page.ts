import { accessSync, constants, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import puppeteer, { type Page } from 'puppeteer-core';
import { createServer, searchForWorkspaceRoot } from 'vite';

export interface BrowserPage {
  page: Page;
  /** Address of the server, without a slash at the end. */
  origin: string;
  close(): Promise<void>;
}

const BROWSERS = [
  'chromium',
  'chromium-browser',
  'google-chrome',
  'google-chrome-stable',
  'chrome',
  'msedge',
];

function findBrowser(): string {
  for (const folder of (process.env.PATH ?? '').split(delimiter)) {
    for (const name of BROWSERS) {
      const file = join(folder, process.platform === 'win32' ? `${name}.exe` : name);
      try {
        accessSync(file, constants.X_OK);
        return file;
      } catch {}
    }
  }
  throw new Error(`No browser on PATH, looked for ${BROWSERS.join(', ')}`);
}

/**
 * Serves the folder `root` with Vite on a free port of this machine and opens `path` in a headless browser.
 * Whoever opens it closes it. `prepare` gets the page before anything is loaded.
 */
export async function openBrowserPage(
  root: string,
  path = '/',
  prepare?: (page: Page) => Promise<void>,
): Promise<BrowserPage> {
  // A cache of its own: servers that share one rebuild the packages under each other's feet.
  const scratch = mkdtempSync(join(tmpdir(), 'keyward-browser-'));
  const server = await createServer({
    configFile: false,
    root,
    cacheDir: join(scratch, 'vite'),
    logLevel: 'error',
    server: {
      host: '127.0.0.1',
      port: 0,
      hmr: false,
      watch: null,
      fs: { allow: [searchForWorkspaceRoot(root), scratch] },
    },
  });
  const closeServer = async () => {
    await server.close();
    rmSync(scratch, { recursive: true, force: true });
  };
  try {
    await server.listen();
    const origin = server.resolvedUrls!.local[0]!.replace(/\/$/, '');
    const browser = await puppeteer.launch({
      executablePath: findBrowser(),
      pipe: true,
      userDataDir: join(scratch, 'profile'),
      args: process.getuid?.() === 0 ? ['--no-sandbox'] : [],
      defaultViewport: { width: 1100, height: 800 },
    });
    const close = async () => {
      await browser.close();
      await closeServer();
    };
    try {
      await browser
        .defaultBrowserContext()
        .overridePermissions(origin, ['clipboard-read', 'clipboard-write', 'clipboard-sanitized-write']);
      const page = await browser.newPage();
      // Nothing that a test would have to wait for.
      await page.emulateMediaFeatures([{ name: 'prefers-reduced-motion', value: 'reduce' }]);
      await prepare?.(page);
      await page.goto(origin + path);
      return { page, origin, close };
    } catch (error) {
      await close();
      throw error;
    }
  } catch (error) {
    await closeServer();
    throw error;
  }
}
