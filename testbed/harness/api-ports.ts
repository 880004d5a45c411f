import { createServer } from 'node:net';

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
    const guard = createServer().unref();
    const isOurs = await new Promise((resolve) => {
      guard.on('error', () => resolve(false)).listen(port + 1, '127.0.0.1', () => resolve(true));
    });
    if (isOurs) return port;
  }
  throw new Error('All ports for tests are taken');
}
