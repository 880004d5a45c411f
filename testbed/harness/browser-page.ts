import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import puppeteer, { type Page } from 'puppeteer-core';
import { inject } from 'vitest';
import { findBrowser } from '../../platform/desktop/find-browser';
import { FOLDER_HEADER } from './site';

// The first request waits until all windows are built. No limit runs while a test file loads.
await fetch(inject('site'));

export interface BrowserPage {
  page: Page;
  /** Address of the server, without a slash at the end. */
  origin: string;
  close(): Promise<void>;
}

/**
 * Opens `path` of a window in a headless browser of its own. Its content is the `main.tsx` of a folder of `renderer/`.
 * Whoever opens it closes it.
 */
export async function openBrowserPage(
  folder = '',
  path = '/',
  /** Gets the page before anything is loaded. */
  prepare?: (page: Page) => Promise<void>,
  browserArguments: string[] = [],
): Promise<BrowserPage> {
  const scratch = mkdtempSync(join(tmpdir(), 'keyward-browser-'));
  const endings = [async () => rmSync(scratch, { recursive: true, force: true })];
  const close = async () => {
    for (const end of endings.splice(0).reverse()) await end();
  };
  try {
    const origin = inject('site');
    const browser = await puppeteer.launch({
      executablePath: findBrowser(),
      pipe: true,
      userDataDir: join(scratch, 'profile'),
      args: [...(process.getuid?.() === 0 ? ['--no-sandbox'] : []), ...browserArguments],
      defaultViewport: { width: 1100, height: 800 },
    });
    endings.push(() => browser.close());
    await browser
      .defaultBrowserContext()
      .overridePermissions(origin, ['clipboard-read', 'clipboard-write', 'clipboard-sanitized-write']);
    const page = await browser.newPage();
    await page.setExtraHTTPHeaders({ [FOLDER_HEADER]: folder });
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
