import { createServer, type Server } from 'node:net';

/** Below the ports that systems give to outgoing connections. */
const FIRST = 20_000;
const BLOCKS = 120;
const SIZE = 100;

/**
 * Gives the first of a hundred ports that belong to this process alone, so that the programs of tests meet neither
 * each other nor the developer's own. The program never uses the second one: who listens there has them all.
 */
export async function reserveApiPorts(): Promise<number> {
  const start = Math.floor(Math.random() * BLOCKS);
  for (let i = 0; i < BLOCKS; i++) {
    const port = FIRST + ((start + i) % BLOCKS) * SIZE;
    const guard = await tryPort(port + 1);
    // A program that was started by hand has no guard.
    const shared = guard && (await tryPort(port));
    shared?.close();
    if (shared) return port;
    guard?.close();
  }
  throw new Error('All ports for tests are taken');
}

function tryPort(port: number): Promise<Server | undefined> {
  const server = createServer().unref();
  return new Promise((resolve) => {
    server.on('error', () => resolve(undefined)).listen(port, () => resolve(server));
  });
}
