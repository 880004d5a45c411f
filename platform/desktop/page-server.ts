import { readFile } from 'node:fs/promises';
import { extname, join, normalize } from 'node:path';
import type { CDPSession, Protocol } from 'puppeteer-core';

/** The one origin of all windows. No server stands behind it: the main process answers each request itself. */
export const ORIGIN = 'http://keyward.localhost';

const ENTRY_PAGE = 'index.html';

const CONTENT_TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.ico': 'image/x-icon',
};

export interface PageServer {
  /** Folder of the built pages. */
  pages: string;
  /** Path of the window's icon. */
  icon?: string;
  /** A link has led to another site. */
  onOutside(url: string): void;
}

/**
 * Answers every request of a page. Not by way of the library's own interception: its encoding of a long script takes
 * longer than reading and sending it.
 */
export async function servePage(
  session: CDPSession,
  server: PageServer,
  onFailure: (error: Error) => void,
): Promise<void> {
  let mainFrameId = '';
  session.on('Fetch.requestPaused', (paused) => {
    answer(session, paused, mainFrameId, server).catch(onFailure);
  });
  const [{ frameTree }] = await Promise.all([
    session.send('Page.getFrameTree'),
    session.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] }),
  ]);
  mainFrameId = frameTree.frame.id;
}

async function answer(
  session: CDPSession,
  { requestId, request, resourceType, frameId }: Protocol.Fetch.RequestPausedEvent,
  mainFrameId: string,
  server: PageServer,
): Promise<void> {
  const url = new URL(request.url);
  if (url.origin === ORIGIN) {
    const response = await respond(url.pathname, server);
    await session.send('Fetch.fulfillRequest', { requestId, ...response });
  } else if (url.protocol === 'data:' || url.protocol === 'blob:') {
    await session.send('Fetch.continueRequest', { requestId });
  } else if (resourceType !== 'Document' || frameId !== mainFrameId) {
    await session.send('Fetch.failRequest', { requestId, errorReason: 'Failed' });
  } else {
    server.onOutside(url.href);
    // "No content" leaves the window on the page that it shows.
    await session.send('Fetch.fulfillRequest', { requestId, responseCode: 204 });
  }
}

type Response = Omit<Protocol.Fetch.FulfillRequestRequest, 'requestId'>;

async function respond(path: string, { pages, icon }: PageServer): Promise<Response> {
  try {
    const page = extname(path) === '' ? ENTRY_PAGE : normalize(decodeURIComponent(path));
    const file = path === '/favicon.ico' && icon ? icon : join(pages, page);
    const contentType = CONTENT_TYPES[extname(file).toLowerCase()] ?? 'application/octet-stream';
    return toResponse(200, contentType, await readFile(file));
  } catch {
    return toResponse(404, 'text/plain', Buffer.from(`Not found: ${path}`));
  }
}

function toResponse(responseCode: number, contentType: string, body: Buffer): Response {
  const responseHeaders = [
    { name: 'content-type', value: contentType },
    { name: 'cache-control', value: 'no-store' },
  ];
  return { responseCode, responseHeaders, body: body.toString('base64') };
}
