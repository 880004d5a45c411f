import { existsSync } from 'node:fs';
import { createServer, type RequestListener, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, it } from 'vitest';
import { NetworkSession } from '../network';
import { UpdateClient } from './update-client';

const folder = join(homedir(), 'updates');
let server: Server;
afterEach(() => {
  server.closeAllConnections();
  server.close();
});

async function clientOf(answer: RequestListener): Promise<UpdateClient> {
  server = createServer(answer);
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const session = new NetworkSession();
  return new UpdateClient({
    address,
    folder,
    session,
    version: '1.0.0',
    timeoutMs: 300,
    createLogin: () => undefined,
  });
}

it.each<{ name: string; answer: RequestListener }>([
  { name: 'says nothing', answer: () => {} },
  {
    name: 'sends its feed byte by byte',
    answer: (_, response) => {
      const timer = setInterval(() => response.write(' '), 50);
      response.on('close', () => clearInterval(timer));
    },
  },
])('gives up a server that $name', async ({ answer }) => {
  const client = await clientOf(answer);
  await expect(client.check()).rejects.toThrow('net::ERR_TIMED_OUT');
});

it('gives up an installer that stops in the middle, and keeps nothing of it', async () => {
  const client = await clientOf((_, response) => void response.write('half'));
  const feed = { version: '2.0.0', file: 'installer.pkg', sha512: '0'.repeat(128) };
  await expect(client.download(feed)).rejects.toThrow('net::ERR_TIMED_OUT');
  expect(existsSync(join(folder, feed.file))).toBe(false);
});
