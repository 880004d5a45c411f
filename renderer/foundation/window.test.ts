import { fileURLToPath } from 'node:url';
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import { exampleConfiguration, exampleTokens } from '../../testbed/example-state';
import { openScriptedWindow, type ScriptedWindow } from '../../testbed/scripted-bridge';

const root = fileURLToPath(new URL('fixture', import.meta.url));

let window: ScriptedWindow;
const text = (selector: string) => window.page.$eval(selector, (element) => element.textContent);

beforeAll(async () => {
  window = await openScriptedWindow({ root });
  window.page.on('console', (m) => console.log(m.text().slice(0, 300)));
  window.page.on('pageerror', (m) => console.log(m));
  await window.page.waitForSelector('h1');
});
afterAll(() => window?.close());

it('works', async () => {
  console.log(await text('body'), window.requests);
  await window.page.screenshot({ path: '/tmp/f.png' });
});
