import { readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { UserType } from '../../common/enums';
import { buildInApiPorts, reserveApiPorts } from '../harness/api-ports';
import { signInThroughBrowser } from '../harness/browser-sign-in';
import { type RunningWorld, startWorld } from '../world';
import { LocalApiClient } from '../world/web-page/local-api-client';
import { PowerShell } from './power-shell';
import { Windows } from './windows';

/** An installed copy, started as Windows does at login, on a computer without Node.js. */

const eventually = <T>(check: () => T | Promise<T>) => vi.waitFor(check, { timeout: 240_000, interval: 200 });

let windows: Windows;
let world: RunningWorld;
let folder: string;
let ports: number;

/** What lies in the program's folder, and when it was changed. */
const listFiles = () =>
  readdirSync(folder, { recursive: true, encoding: 'utf8' }).map((name) => [
    name,
    statSync(join(folder, name)).mtimeMs,
  ]);

beforeAll(async () => {
  windows = await Windows.start(new PowerShell().answer);
  folder = await windows.installCopy();
  // Wine shares this machine's ports.
  ports = await reserveApiPorts();
  buildInApiPorts(folder, ports);
  world = await startWorld({ folder: join(windows.home, 'world') });
});
afterAll(async () => {
  await world?.stop();
  await windows?.stop();
});

it('signs somebody in and brings his certificate, without a console and without a change to its own folder', async () => {
  const installed = listFiles();
  const program = windows.startProgram([], {
    HVTLSCLIENT_PORT: String(world.tlsPort),
    NODE_EXTRA_CA_CERTS: `Z:${world.caFile}`,
  });
  const client = await eventually(() => LocalApiClient.open(`http://localhost:${ports}`));
  const { tokens } = await client.run('token');
  const free = tokens.find(({ status }: { status: string }) => status === 'UNINITIALIZED');
  const pins = { sopin: 'Safe-0815', pin: 'Secret-4711' };
  const { tokenId } = await client.run('initToken', { ...pins, tokenId: free.id, label: 'Key store' });
  await client.run('login', { tokenId, userType: UserType.USER, pin: pins.pin });

  const signedIn = client.run('signin', { type: 'sso', hostUrl: world.address, accountId: 'example' });
  const address = await eventually(
    () => windows.openedLinks()[0] ?? Promise.reject(new Error('No browser was opened')),
  );
  const reply = await signInThroughBrowser(address.replace(world.address, world.localAddress), 'mara');
  await (await windows.openAddress(reply)).exit;
  expect(await signedIn).toMatchObject({ success: true });
  await eventually(async () =>
    expect((await client.run('certificate', { tokenId })).certificates).toMatchObject([
      { subject: expect.stringContaining('Mara Lindqvist') },
    ]),
  );

  await windows.standIns.hand.choose('Exit');
  expect(await program.exit).toBe(1);
  expect(windows.openedConsoles()).toEqual([]);
  expect(listFiles()).toEqual(installed);
});
