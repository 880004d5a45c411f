/*
 * Drives the built program's window against two forward proxies with logins and a small web
 * service, and checks that a sign-in attempt travels through the proxy saved last. The first proxy
 * is known from the environment, the second from server and port typed into the settings. The
 * service answers 404, so the evidence is the name it was called by and the proxy's own list of
 * requests.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { type Machine, startMachine } from '../../platform/desktop/fixture/machine';
import { type ForwardProxy, startForwardProxy } from '../world/forward-proxy';
import { type RunningProgram, startProgram } from './running-program';
import { until } from './until';
import { WindowUser } from './window-user';

/** What the user saves about a proxy takes the built program's next request there. */

vi.setConfig({ testTimeout: 90_000, hookTimeout: 90_000 });

/** It notes by which name it was called, and knows nobody. */
const service = createServer(({ headers }, answer) => {
  calledNames.push(headers.host!);
  answer.writeHead(404).end();
});
/**
 * The server above may use this before its declaration, as its callback runs only once requests
 * come in.
 */
const calledNames: string[] = [];

let machine: Machine;
let program: RunningProgram;
let system: ForwardProxy;
let custom: ForwardProxy;

beforeAll(async () => {
  machine = await startMachine();
  system = await startForwardProxy({ login: 'sam:system-1234' });
  custom = await startForwardProxy({ login: 'kim:custom-1234' });
  // Has to be set before the program starts, because the child process gets a copy of this
  // environment.
  process.env['http_proxy'] = `http://127.0.0.1:${system.port}`;
  service.listen(0, '127.0.0.1');
  // Port 0 lets the system pick a free one, which can be read only once the server listens.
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

it('reaches the web service through the proxy of either form, and logs in there', async () => {
  const user = new WindowUser(await until(() => program.page()));
  const { page } = user;
  // No such name exists: only a proxy leads there.
  const host = `keyward.example:${(service.address() as AddressInfo).port}`;
  const fill = (selector: string, text: string) => page.locator(selector).fill(text);
  const save = async (name: string, password: string) => {
    // Clicks the checkbox only while the password field is missing; with the field on show, a
    // click could take it away again.
    if (!(await page.$('#proxy-password'))) await page.locator('main .ant-checkbox-wrapper').click();
    await fill('input[name=proxy-user-name]', name);
    await fill('#proxy-password', password);
    await user.press('Save');
    await user.readMessage('Proxy settings updated');
  };
  const signInThrough = async (proxy: ForwardProxy) => {
    // Without this, the name noted in the first round would satisfy the check of the second before
    // its request was made.
    calledNames.length = 0;
    await user.openMenu('Menu', 'Sign in');
    await fill('input[name=host]', `http://${host}`);
    await fill('input[name=account]', 'example');
    await user.press('Submit');
    await until(() => expect(calledNames).toEqual([host]));
    expect(proxy.requests.at(-1)).toContain(host);
    await page.locator('.toast button').click();
  };
  const openSettings = async () => {
    await user.navigate('Advanced');
    await user.navigate('Settings');
  };

  await user.openMenu('Menu', 'Enable advanced mode');
  await user.readMessage('Enabled advanced mode');
  await openSettings();
  await save('sam', 'system-1234');
  await signInThrough(system);

  await openSettings();
  // From here on the form takes a server and port of its own instead of those from the
  // environment.
  await page.locator('main label ::-p-text(Custom)').click();
  await fill('input[name=server]', '127.0.0.1');
  await fill('input[name=port]', String(custom.port));
  await save('kim', 'custom-1234');
  await signInThrough(custom);
});
