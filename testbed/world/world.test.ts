/*
 * Tests the world as a whole: profiles, overrides, signed scripts, the update feed and what
 * outlasts a restart. One computer, registered for mara, makes the calls in the tests that need
 * one. The last test stops the world and starts another in the same folder, so a test that relies
 * on the first world has to come before it.
 */
import { createHash } from 'node:crypto';
import { mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { CMS } from '../../main/pki/cms';
import { Computer } from './computer.fixture';
import { type RunningWorld, startWorld } from './index';

/**
 * Kept in a constant because the last test reads the files in it and starts the second world from
 * it.
 */
const folder = mkdtempSync(join(tmpdir(), 'world-'));
let world: RunningWorld;
const computer = new Computer(() => world);

beforeAll(async () => {
  world = await startWorld({ folder });
  await computer.register({ accessToken: await computer.getToken('mara') });
});
// Looks the variable up at the end, and so stops the world that the last test has started.
afterAll(() => world.stop());

it('shows each person the profiles of their groups', async () => {
  const profiles: { name: string }[] = await computer.ask('GET', '/cert-profile?status=ACTIVE');
  expect(profiles.map(({ name }) => name)).toEqual(['Sign-in', 'Email encryption', 'Documents']);
});

it('answers as it is told, and then as before', async () => {
  const health = () => computer.callPlainly('GET', '/health');
  // Each PUT replaces the whole list. Otherwise the 503 would still come first in the second step,
  // and the empty list would change nothing.
  const override = (list: object[]) =>
    fetch(`${world.address}/control/overrides`, { method: 'PUT', body: JSON.stringify(list) });
  await override([{ path: '/api/v1/health', status: 503, body: { message: 'Closed today' } }]);
  expect(await health()).toEqual({ status: 503, body: { message: 'Closed today' } });
  // Paths match by their beginning, so "/api" covers "/api/v1/health". The connection closes
  // without an answer, which makes the call reject instead of giving a status.
  await override([{ path: '/api', isDown: true }]);
  await expect(health()).rejects.toThrow();
  await override([]);
  expect(await health()).toMatchObject({ body: { status: 'UP' } });
});

it('signs its scripts so that the program accepts them', async () => {
  vi.stubEnv('NODE_ENV', 'development');
  vi.stubEnv('HKW_PLATFORM', 'mac');
  vi.stubEnv('PATH', `${join(import.meta.dirname, '../mac-tools')}:${process.env.PATH}`);
  vi.stubEnv('HKW_OVERRIDE_CUSTOM_PP_SIGNER_ROOT', world.caFile);
  const [script] = world.state.profiles.find(({ name }) => name === 'Scripts')!.policy.scriptData!;
  const { success, content } = await CMS.verify(script!.body);
  // Comes before the expectations, so that one that fails leaves no stub behind for the tests
  // below.
  vi.unstubAllEnvs();
  expect(success).toBe(true);
  expect(Buffer.from(content, 'base64').toString()).toMatch(/^#!\/bin\/sh\n/);
});

it('offers an update with its digest', async () => {
  const feed = await (await fetch(`${world.address}/updates/latest.json`)).json();
  const file = await (await fetch(`${world.address}/updates/${feed.file}`)).arrayBuffer();
  // Computed from the downloaded bytes, so the feed and the file are checked against each other.
  expect(createHash('sha512').update(Buffer.from(file)).digest('hex')).toBe(feed.sha512);
});

it('knows its computers after a new start, and has written no token down', async () => {
  const accessToken = await computer.getToken('mara');
  // Puts the token into a body on purpose, to give the log a chance to write it down.
  await computer.callPlainly('POST', '/device/sync-user', { userId: 'somebody', accessToken });
  expect(world.calls.at(-1)).toMatchObject({ members: ['userId', 'accessToken'], status: 200 });
  // Stops before the files are read, and before a second world uses the same folder.
  await world.stop();
  const written = ['state.json', 'calls.log'].map((name) => readFileSync(join(folder, name), 'utf8'));
  expect(written.join()).not.toContain(accessToken);
  world = await startWorld({ folder });
  // There was no new registration: the certificate from the first world still counts, because the
  // device was loaded from the folder.
  expect(await computer.ask('GET', '/user')).toMatchObject({ userName: 'mara' });
});
