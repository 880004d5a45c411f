import { readFile } from 'node:fs/promises';
import { extname, join, normalize } from 'node:path';
import type { HTTPRequest, ResponseForRequest } from 'puppeteer-core';

/** The one origin of all windows. No server stands behind it: the main process answers each request itself. */
export const ORIGIN = 'http://keyward.localhost';

const ENTRY_PAGE = 'index.html';

const CONTENT_TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.gif': 'image/gif',
  '.ico': 'image/x-icon',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
  '.ttf': 'font/ttf',
  '.wasm': 'application/wasm',
};

export interface PageServer {
  /** Folder of the built pages. */
  pages: string;
  /** Path of the window's icon. */
  icon?: string;
  /** A link has led to another site. */
  onOutside(url: string): void;
}

export async function answer(request: HTTPRequest, server: PageServer): Promise<void> {
  const url = new URL(request.url());
  if (url.origin === ORIGIN) return request.respond(await respond(url.pathname, server));
  if (url.protocol === 'data:' || url.protocol === 'blob:') return request.continue();
  if (!request.isNavigationRequest() || request.frame()?.parentFrame()) return request.abort();
  server.onOutside(url.href);
  // "No content" leaves the window on the page that it shows.
  return request.respond({ status: 204 });
}

async function respond(path: string, { pages, icon }: PageServer): Promise<Partial<ResponseForRequest>> {
  try {
    const page = extname(path) === '' ? ENTRY_PAGE : normalize(decodeURIComponent(path));
    const file = path === '/favicon.ico' && icon ? icon : join(pages, page);
    return {
      status: 200,
      contentType: CONTENT_TYPES[extname(file).toLowerCase()] ?? 'application/octet-stream',
      headers: { 'cache-control': 'no-store' },
      body: await readFile(file),
    };
  } catch {
    return { status: 404, contentType: 'text/plain', body: `Not found: ${path}` };
  }
}
