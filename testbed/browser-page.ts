import { accessSync, constants, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import puppeteer, { type Page } from 'puppeteer-core';
import { build, createServer, type InlineConfig, preview, searchForWorkspaceRoot } from 'vite';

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

export interface BrowserPageOptions {
  /** Gets the page before anything is loaded. */
  prepare?(page: Page): Promise<void>;
  /** Bundles the folder once, so that each load of the page is quick, but serves no single modules. */
  isBundled?: boolean;
}

interface Site {
  resolvedUrls: { local: string[] } | null;
  close(): Promise<void>;
}

const address = { host: '127.0.0.1', port: 0 };

async function serveModules(root: string, scratch: string): Promise<Site> {
  const server = await createServer({
    configFile: false,
    root,
    // A cache of its own: servers that share one rebuild the packages under each other's feet.
    cacheDir: join(scratch, 'vite'),
    logLevel: 'error',
    server: {
      ...address,
      hmr: false,
      watch: null,
      fs: { allow: [searchForWorkspaceRoot(root), scratch] },
    },
  });
  return server.listen();
}

async function serveBundle(root: string, scratch: string): Promise<Site> {
  const site: InlineConfig = {
    configFile: false,
    root,
    logLevel: 'error',
    // The build that users get. The test runner's own setting would bring React's slow one for developers.
    define: { 'process.env.NODE_ENV': '"production"' },
    oxc: { jsx: { runtime: 'automatic', development: false } },
    build: { outDir: join(scratch, 'site'), minify: false, target: 'chrome120' },
    preview: address,
  };
  await build(site);
  return preview(site);
}

/**
 * Serves the folder `root` with Vite on a free port of this machine and opens `path` in a headless browser.
 * Whoever opens it closes it.
 */
export async function openBrowserPage(
  root: string,
  path = '/',
  { prepare, isBundled = false }: BrowserPageOptions = {},
): Promise<BrowserPage> {
  const scratch = mkdtempSync(join(tmpdir(), 'keyward-browser-'));
  const endings = [async () => rmSync(scratch, { recursive: true, force: true })];
  const close = async () => {
    for (const end of endings.splice(0).reverse()) await end();
  };
  try {
    const site = await (isBundled ? serveBundle : serveModules)(root, scratch);
    endings.push(() => site.close());
    const origin = site.resolvedUrls!.local[0]!.replace(/\/$/, '');
    const browser = await puppeteer.launch({
      executablePath: findBrowser(),
      pipe: true,
      userDataDir: join(scratch, 'profile'),
      args: process.getuid?.() === 0 ? ['--no-sandbox'] : [],
      defaultViewport: { width: 1100, height: 800 },
    });
    endings.push(() => browser.close());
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
}
