import { createServer } from 'node:http';
import { type AddressInfo, Server } from 'node:net';
import { afterEach, expect, it, vi } from 'vitest';
import { LocalApiClient } from '../../../testbed/world/web-page/local-api-client';
import { ConfigManager } from '../../core/config/config-manager';
import { Logger } from '../../core/logger';
import { connectProgram } from '../program';
import { APIDispatcher } from './api-dispatcher';
import { APIService } from './api-service';
import { LOCAL_PORTS, listen } from './ports';

const lines: string[] = [];
Logger.getInstance().setTarget({ level: 'warn', write: (_level, _name, line) => lines.push(line) });
const nothing = { reloadDashboard: async () => {}, askUser: async () => false };
connectProgram({ version: '1.3.7', activated: true, ...nothing });
const dispatcher = APIDispatcher.getInstance();

afterEach(() => vi.restoreAllMocks());

/** As Windows does with those of its virtual machines. */
function withhold(ports: readonly number[]): void {
  const original = Server.prototype.listen;
  vi.spyOn(Server.prototype, 'listen').mockImplementation(function (this: Server, ...args: unknown[]) {
    const port = Number(args[0]);
    if (!ports.includes(port)) return original.apply(this, args as [number]);
    const error = new Error(`listen EACCES: permission denied 127.0.0.1:${port}`);
    process.nextTick(() => this.emit('error', Object.assign(error, { code: 'EACCES' })));
    return this;
  });
}

it.each([
  { name: 'all ports', ports: [dispatcher.port, ...LOCAL_PORTS], isReached: false },
  { name: 'the shared port', ports: [dispatcher.port], isReached: false },
  { name: "the users' own ports", ports: LOCAL_PORTS, isReached: true },
])('starts where the system withholds $name', async ({ ports, isReached }) => {
  withhold(ports);
  const { host, port } = dispatcher;
  expect(await APIDispatcher.isOldAppRunning(host, port)).toEqual({ success: true, error: '' });
  expect(await APIService.canStart(host)).toEqual({ success: true, error: '' });
  const service = new APIService(ConfigManager.getInstance().getServiceConfig('APIService'));
  await service.start();
  try {
    expect(service.port > 0).toBe(!ports.includes(LOCAL_PORTS[0]!));
    const opening = LocalApiClient.open(`http://localhost:${port}`);
    if (isReached) expect(await (await opening).run('hello')).toMatchObject({ success: true });
    else {
      await expect(opening).rejects.toThrow('fetch failed');
      expect(lines.join('\n')).toMatch(/The system withholds the shared port:listen EACCES/);
    }
  } finally {
    await service.stop();
  }
});

it('starts beside a program that holds the shared port and is busy for 20 seconds', async () => {
  const limits: { ms: number; controller: AbortController }[] = [];
  vi.spyOn(AbortSignal, 'timeout').mockImplementation((ms) => {
    const controller = new AbortController();
    limits.push({ ms, controller });
    return controller.signal;
  });
  const holder = createServer((_request, response) => {
    for (const { ms, controller } of limits) if (ms <= 20_000) controller.abort();
    response.end('{}');
  });
  await listen(holder, 0, 'localhost');
  const { port } = holder.address() as AddressInfo;
  expect(await APIDispatcher.isOldAppRunning('localhost', port)).toEqual({ success: true, error: '' });
  holder.close();
});
