import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, join, posix } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Connect, Plugin } from 'vite';
import type { TestProject } from 'vitest/node';

declare module 'vitest' {
  interface ProvidedContext {
    /** Where the windows are served, without a slash at the end. */
    site: string;
  }
}

/** Tells which folder of `renderer/` a page wants its `main.tsx` from. Its path belongs to the window. */
export const FOLDER_HEADER = 'x-folder';

const renderer = fileURLToPath(new URL('../../renderer', import.meta.url));
const htmlOf = (folder: string) => join(renderer, folder, 'index.html');

/** Every folder with a `main.tsx` has the page of the program itself around it. */
const sharedPage: Plugin = {
  name: 'shared-page',
  enforce: 'pre',
  resolveId: (id) => (basename(id) === 'index.html' ? id : undefined),
  load: (id) => (basename(id) === 'index.html' ? readFileSync(htmlOf(''), 'utf8') : undefined),
};

async function buildSite(outDir: string): Promise<void> {
  const { build } = await import('vite');
  const entries = readdirSync(renderer, { recursive: true, encoding: 'utf8' });
  const folders = entries.filter((file) => basename(file) === 'main.tsx').map(dirname);
  await build({
    configFile: join(renderer, 'vite.config.ts'),
    logLevel: 'error',
    plugins: [sharedPage],
    build: { outDir, rolldownOptions: { input: folders.map(htmlOf) } },
  });
}

/** Serves the windows and the pages of their tests, built once for all tests when the first one asks. */
export default async function serveSite(project: TestProject): Promise<() => Promise<void>> {
  const { preview } = await import('vite');
  const outDir = mkdtempSync(join(tmpdir(), 'keyward-site-'));
  let building: Promise<void> | undefined;
  const handle: Connect.NextHandleFunction = async (request, _response, next) => {
    building ??= buildSite(outDir);
    await building.then(() => {
      const folder = request.headers[FOLDER_HEADER];
      if (request.headers['sec-fetch-dest'] === 'document')
        request.url = posix.join('/', String(folder), 'index.html');
      next();
    }, next);
  };
  const server = await preview({
    configFile: false,
    logLevel: 'error',
    build: { outDir },
    preview: { host: '127.0.0.1', port: 0 },
    plugins: [{ name: 'site', configurePreviewServer: ({ middlewares }) => void middlewares.use(handle) }],
  });
  project.provide('site', server.resolvedUrls!.local[0]!.replace(/\/$/, ''));
  return async () => {
    await server.close();
    rmSync(outDir, { recursive: true, force: true });
  };
}
