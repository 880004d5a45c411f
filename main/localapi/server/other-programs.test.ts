import { createServer } from 'node:http';
import { Router } from 'express';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { Result } from '../../../common/result';
import { LocalApiClient } from '../../../testbed/world/web-page/local-api-client';
import { type Caller, currentCaller, runFor } from '../../core/caller';
import { Logger } from '../../core/logger';
import { ShellExec } from '../../core/shell-exec';
import { APIHandler } from '../api-handler';
import { connectProgram } from '../program';
import { APIDispatcher } from './api-dispatcher';
import { APIService } from './api-service';
import { LOCAL_PORTS, listen } from './ports';

/** Another user's program holds the shared port, and some program on Node.js the first of the others. */

vi.stubEnv('NODE_ENV', 'development');
vi.stubEnv('HKW_PLATFORM', 'mac');

const lines: string[] = [];
const dispatcher = APIDispatcher.getInstance();
const service = APIService.getInstance();
const stranger = createServer(({ url }, response) => {
  response.writeHead(url === '/api/v1/hello' ? 200 : 404).end('{}');
});
let permission: Result;

beforeAll(async () => {
  Logger.getInstance().setTarget({ level: 'warn', write: (_level, _name, line) => lines.push(line) });
  const nothing = { reloadDashboard: async () => {}, askUser: async () => false };
  connectProgram({ version: '1.3.7', activated: true, ...nothing });
  await new APIDispatcher().start({ identify: async () => undefined, routes: Router() });
  await listen(stranger, LOCAL_PORTS[0]!, 'localhost');
  permission = await APIService.canStart('localhost');
  await service.start();
});
afterAll(async () => {
  await service.stop();
  stranger.close();
});

it('starts beside any other program on Node.js, but not beside itself', async () => {
  expect(permission).toEqual({ success: true, error: '' });
  expect(service.port).toBeGreaterThan(LOCAL_PORTS[0]!);
  expect(await APIService.canStart('localhost')).toMatchObject({ success: false });
});

it('serves its user although the system can not list who listens', async () => {
  await service.stop();
  const list = vi.spyOn(ShellExec.getInstance(), 'runCmd').mockRejectedValue(new Error('timed out'));
  await service.start();
  expect(service.port).toBeGreaterThan(LOCAL_PORTS[0]!);
  list.mockRestore();
});

it('knows the page behind a call that is passed on, that it can be made up, and when it has gone', async () => {
  expect(lines.join()).toMatch(/Another program holds the shared port.*EADDRINUSE/);
  const client = await LocalApiClient.open(`http://localhost:${dispatcher.port}`);
  const command = holdCommand();
  const leaving = new AbortController();
  const send = globalThis.fetch;
  vi.stubGlobal('fetch', (to: string, { headers, ...settings }: RequestInit) =>
    send(to, { ...settings, headers: { ...headers, origin: 'https://pki.example' }, signal: leaving.signal }),
  );
  const reply = client.run('hello');
  const caller = await command;
  expect(caller).toMatchObject({ kind: 'client', origin: 'https://pki.example', isForwarded: true });
  // Whoever passed it on can have left the port to this program in the meantime.
  vi.spyOn(dispatcher, 'isRunning').mockReturnValue(true);
  expect(runFor(caller, () => dispatcher.holdsSharedPort())).toBe(false);

  expect(caller.gone!.aborted).toBe(false);
  leaving.abort();
  await expect(reply).rejects.toThrow();
  await vi.waitFor(() => expect(caller.gone!.aborted).toBe(true), { timeout: 20_000 });
});

/** The next command goes on until its caller has gone. */
function holdCommand(): Promise<Caller> {
  return new Promise((resolve) => {
    vi.spyOn(APIHandler.getInstance(), 'handle').mockImplementationOnce(async (command) => {
      const caller = currentCaller();
      resolve(caller);
      await new Promise((gone) => caller.gone!.addEventListener('abort', gone));
      return { success: true, command, error: '' };
    });
  });
}
