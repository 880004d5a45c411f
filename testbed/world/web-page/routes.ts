/*
 * Serves a page for signing and the script it loads. The script is bundled from signing-page.ts at
 * each request, so an edit shows when the page is loaded again.
 */
import { join } from 'node:path';
import { build } from 'vite';
import { Reply } from '../http/call';
import { page } from '../http/page';
import type { Route } from '../http/route';

/** A web page that uses the program on its visitor's machine. */
export const webPageRoutes: Route[] = [
  { method: 'GET', path: '/signing', handle: () => page('Sign with your certificate', BODY) },
  { method: 'GET', path: '/signing.js', handle: async () => Reply.file('text/javascript', await bundle()) },
];

/**
 * May stand below the routes because the handler reads it only when a call comes in.
 */
const BODY = `
<p>This page asks Halvern Keyward on this computer, which must be running.</p>
<p><button id="find">Find my certificates</button> <select id="certificate"></select></p>
<p><textarea id="text" rows="4" cols="60">I have read the contract.</textarea></p>
<p><button id="sign">Sign</button></p>
<pre id="outcome" style="white-space: pre-wrap; word-break: break-all"></pre>
<script type="module" src="/signing.js"></script>`;

async function bundle(): Promise<string> {
  const built = await build({
    configFile: false,
    logLevel: 'warn',
    build: {
      write: false,
      lib: { entry: join(import.meta.dirname, 'signing-page.ts'), formats: ['es'] },
    },
  });
  // Vite returns one result or a list of them; flat makes a list of either.
  const [result] = [built].flat();
  // The type also allows a watcher, which has no output. This check rules it out.
  if (!result || !('output' in result)) throw new Error('The page was not built');
  // The entry chunk comes first in the output.
  return result.output[0].code;
}
