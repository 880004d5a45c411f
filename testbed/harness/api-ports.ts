import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:net';
import { join } from 'node:path';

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

/**
 * An installed copy always takes the same ports, and the developer's own program may have them. So one that a test
 * installs gets others built in.
 */
export function buildInApiPorts(folder: string, first: number): void {
  let isFound = false;
  const programs = join(folder, 'dist/main');
  for (const name of readdirSync(programs, { recursive: true, encoding: 'utf8' })) {
    if (!name.endsWith('.js')) continue;
    const file = join(programs, name);
    const text = readFileSync(file, 'utf8');
    const changed = text.replace(/\b8900\b/g, String(first));
    if (changed === text) continue;
    writeFileSync(file, changed);
    isFound = true;
  }
  if (!isFound) throw new Error('The program names its first port otherwise now');
}

function tryPort(port: number): Promise<Server | undefined> {
  const server = createServer().unref();
  return new Promise((resolve) => {
    server.on('error', () => resolve(undefined)).listen(port, () => resolve(server));
  });
}
