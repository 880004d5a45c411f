import { mkdtempSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, vi } from 'vitest';
import { reserveApiPorts } from './api-ports';

// Modules read the home folder once, when they load: each test file gets its own, so that no test
// can touch the developer's settings or tokens. What a test leaves in the temporary folder goes with it.
const home = mkdtempSync(join(tmpdir(), 'keyward-test-'));
process.env.HOME = home;
process.env.USERPROFILE = home;
// They can name folders outside of it, where the tests' programs would take over the addresses of the developer's own.
for (const name of ['XDG_CONFIG_HOME', 'XDG_DATA_HOME', 'XDG_CACHE_HOME', 'XDG_STATE_HOME']) {
  delete process.env[name];
}
// The program and its browser speak the developer's language, and the tests look for English texts.
process.env.LANGUAGE = 'en';
process.env.TMPDIR = home;
process.env.HKW_API_PORT = String(await reserveApiPorts());

// Whoever names no limit would get a second. On a busy machine that is soon over.
const { waitFor } = vi;
vi.waitFor = (check, options = 30_000) => waitFor(check, options);

// A browser that has just been closed still writes for a moment.
afterAll(() => rm(home, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 }));
