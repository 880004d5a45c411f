/*
 * Runs the update client against a real HTTP server on this computer that misbehaves in a
 * different way in each case. Each test gets its server and client from clientOf, which leaves the
 * server in a shared variable for the clean-up afterwards. Checking the feed and downloading the
 * installer are tested separately, as each has its own ways to fail.
 */
import { createHash } from 'node:crypto';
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
// Some answers never end, so their connections are cut first; close() alone would wait for them.
afterEach(() => {
  server.closeAllConnections();
  server.close();
});

/**
 * It is the expected message and also a switch: clientOf gives a client 300 ms instead of a minute
 * when a case expects it.
 */
const TIMED_OUT = 'net::ERR_TIMED_OUT';

/** Only who is to lose his patience has little. */
async function clientOf(answer: RequestListener, error?: string): Promise<UpdateClient> {
  server = createServer(answer);
  // Port 0 has the system pick a free one, which is known only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const session = new NetworkSession();
  return new UpdateClient({
    address,
    folder,
    session,
    version: '1.0.0',
    timeoutMs: error === TIMED_OUT ? 300 : 60_000,
    maxInstallerBytes: 1000,
    onLogin: undefined,
  });
}

it.each<{ name: string; answer: RequestListener; error?: string }>([
  { name: 'says nothing', answer: () => {} },
  {
    name: 'sends its feed byte by byte',
    // With a byte every 50 ms, about six arrive within the 300 ms. The line is never silent for
    // that long, so a limit on silence alone wouldn't end this.
    answer: (_, response) => {
      const timer = setInterval(() => response.write(' '), 50);
      response.on('close', () => clearInterval(timer));
    },
  },
  {
    name: 'is a hotel with its long log-in page',
    // No Content-Type is set, so the headers don't tell that this is a page.
    answer: (_, response) => void response.end(`<html>${' '.repeat(100_000)}`),
    error: 'net::ERR_INVALID_RESPONSE',
  },
  {
    name: 'sends half a feed',
    answer: (_, response) => void response.end('{"version":'),
    error: 'net::ERR_INVALID_RESPONSE',
  },
])('gives up a server that $name', async ({ answer, error = TIMED_OUT }) => {
  const client = await clientOf(answer, error);
  await expect(client.check()).rejects.toThrow(error);
});

it('takes feed and installer from a server that calls everything a page', async () => {
  // The digest is taken without any input, so it fits an installer of no bytes.
  const feed = { version: '2.0.0', file: 'installer.pkg', sha512: createHash('sha512').digest('hex') };
  const client = await clientOf(({ url }, response) => {
    response.setHeader('Content-Type', 'text/html').end(url === '/latest.json' ? JSON.stringify(feed) : '');
  });
  expect(await client.check()).toEqual(feed);
  expect(existsSync(await client.download(feed))).toBe(true);
});

it.each<{ name: string; answer: RequestListener; error: string }>([
  {
    name: 'stops in the middle',
    answer: (_, response) => void response.write('half'),
    error: TIMED_OUT,
  },
  {
    name: 'breaks off',
    // Breaking off only after the write has been handled lets the failure come in the body, not
    // before the answer.
    answer: (_, response) => void response.write('half', () => response.destroy()),
    error: 'net::ERR_CONNECTION_RESET',
  },
  {
    name: 'is a log-in page',
    answer: (_, response) => void response.setHeader('Content-Type', 'text/html').end('<html>'),
    error: 'net::ERR_INVALID_RESPONSE',
  },
  {
    name: 'has no end',
    answer: (_, response) => {
      // Ten writes make up the 1000 bytes allowed, after about 100 ms, so the length ends this
      // long before the minute of patience does.
      const timer = setInterval(() => response.write('x'.repeat(100)), 10);
      response.on('close', () => clearInterval(timer));
    },
    error: 'The installer is too long',
  },
])('gives up an installer that $name, and keeps nothing of it', async ({ answer, error }) => {
  const client = await clientOf(answer, error);
  const feed = { version: '2.0.0', file: 'installer.pkg', sha512: '0'.repeat(128) };
  await expect(client.download(feed)).rejects.toThrow(error);
  expect(existsSync(join(folder, feed.file))).toBe(false);
});
