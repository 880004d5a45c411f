import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { type Machine, startMachine } from '../../platform/desktop/fixture/machine';
import { type ForwardProxy, startForwardProxy } from '../world/forward-proxy';
import { type RunningProgram, startProgram } from './running-program';

/** What the user saves about a proxy takes the built program's next request there. */

vi.setConfig({ testTimeout: 90_000, hookTimeout: 90_000 });

/** It notes by which name it was called, and knows nobody. */
const service = createServer(({ headers }, answer) => {
  calledNames.push(headers.host!);
  answer.writeHead(404).end();
});
const calledNames: string[] = [];

let machine: Machine;
let program: RunningProgram;
let system: ForwardProxy;
let custom: ForwardProxy;

beforeAll(async () => {
  machine = await startMachine();
  system = await startForwardProxy({ login: 'sam:system-1234' });
  custom = await startForwardProxy({ login: 'kim:custom-1234' });
  process.env['http_proxy'] = `http://127.0.0.1:${system.port}`;
  service.listen(0, '127.0.0.1');
  await once(service, 'listening');
  program = startProgram('hvkeyward://dashboard');
});
afterAll(async () => {
  program?.quit();
  await program?.exit;
  system?.close();
  custom?.close();
  service.close();
  await machine?.stop();
});

const eventually = <T>(check: () => T | Promise<T>) => vi.waitFor(check, { timeout: 60_000, interval: 50 });

it('reaches the web service through the proxy of either form, and logs in there', async () => {
  const page = await eventually(() => program.page());
  page.setDefaultTimeout(60_000);
  // No such name exists: only a proxy leads there.
  const host = `keyward.example:${(service.address() as AddressInfo).port}`;
  const press = (name: string) => page.locator(`::-p-aria([name="${name}"][role="button"])`).click();
  const fill = (selector: string, text: string) => page.locator(selector).fill(text);
  const open = async (entry: string) => {
    await press('Menu');
    await page.locator(`.header-menu ::-p-text(${entry})`).click();
  };
  const message = async (text: string) => {
    await page.locator(`.toast ::-p-text(${text})`).wait();
    await page.locator('.toast button').click();
  };
  const save = async (user: string, password: string) => {
    if (!(await page.$('#proxy-password'))) await page.locator('main .ant-checkbox-wrapper').click();
    await fill('input[name=proxy-user-name]', user);
    await fill('#proxy-password', password);
    await press('Save');
    await message('Proxy settings updated');
  };
  const signInThrough = async (proxy: ForwardProxy) => {
    calledNames.length = 0;
    await open('Sign in');
    await fill('input[name=host]', `http://${host}`);
    await fill('input[name=account]', 'example');
    await press('Submit');
    await eventually(() => expect(calledNames).toEqual([host]));
    expect(proxy.requests.at(-1)).toContain(host);
    await page.locator('.toast button').click();
  };
  const openSettings = async () => {
    await page.locator('nav ::-p-text(Advanced)').click();
    await page.locator('nav ::-p-text(Settings)').click();
  };

  await open('Enable advanced mode');
  await message('Enabled advanced mode');
  await openSettings();
  await save('sam', 'system-1234');
  await signInThrough(system);

  await openSettings();
  await page.locator('main label ::-p-text(Custom)').click();
  await fill('input[name=server]', '127.0.0.1');
  await fill('input[name=port]', String(custom.port));
  await save('kim', 'custom-1234');
  await signInThrough(custom);
});
