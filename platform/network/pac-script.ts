import { createSocket } from 'node:dgram';
import { readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { setTimeout as delay } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';

/** Answers which proxies lead to an address, in the form "PROXY one:8080; DIRECT". */
type PacScript = (url: URL) => Promise<string>;

const LOAD_TIMEOUT_MS = 10_000;
const MEMORY_LIMIT = 64 * 1024 * 1024;
/** Far above any real script. A server that goes on for ever would fill the memory. */
const MAX_SCRIPT_BYTES = 16 * 1024 * 1024;
/** A script holds up the program while it runs. */
const MAX_RUN_MS = 2_000;
/** The engine asks again much sooner than this, unless the script has waited for the network. */
const MAX_STEP_MS = 200;
/** A script may look up many names, and without a name server each takes long. */
const ANSWER_TIMEOUT_MS = 30_000;

/** Scripts are loaded anew all the time and seldom change, and a long one takes seconds to compile. */
let latest: { source: string; script: Promise<PacScript> } | undefined;

export async function loadPacScript(address: string): Promise<PacScript> {
  const source = address.startsWith('file:')
    ? await readFile(fileURLToPath(address), 'utf8')
    : await download(address);
  if (latest?.source !== source) latest = { source, script: compile(source) };
  const { script } = latest;
  try {
    return await script;
  } catch (error) {
    // The engine may only have lacked time or memory.
    if (latest?.script === script) latest = undefined;
    throw error;
  }
}

async function compile(source: string): Promise<PacScript> {
  // Only who uses such a script pays for its engine.
  const [{ createPacResolver }, { QuickJS }] = await Promise.all([
    import('pac-resolver'),
    import('quickjs-wasi'),
  ]);
  const wasm = await readFile(createRequire(import.meta.url).resolve('quickjs-wasi/quickjs.wasm'));
  let runMs = 0;
  let askedAt = 0;
  const interruptHandler = () => {
    const now = performance.now();
    runMs += Math.min(now - askedAt, MAX_STEP_MS);
    askedAt = now;
    return runMs > MAX_RUN_MS;
  };
  const engine = await QuickJS.create({ wasm, memoryLimit: MEMORY_LIMIT, interruptHandler });
  const findProxy = createPacResolver(engine, source, { sandbox: { myIpAddress, alert: () => {} } });
  return async (url) => {
    runMs = 0;
    // Of an encrypted request the script, often loaded in the clear, must learn no more than the host.
    const shown = url.protocol === 'https:' ? new URL(url.origin) : new URL(url);
    shown.username = '';
    shown.password = '';
    const late = delay(ANSWER_TIMEOUT_MS, undefined, { ref: false }).then(() => {
      throw new Error('The proxy script gave no answer in time');
    });
    return String((await Promise.race([findProxy(shown), late])) ?? 'DIRECT');
  };
}

async function download(address: string): Promise<string> {
  const response = await fetch(address, { signal: AbortSignal.timeout(LOAD_TIMEOUT_MS) });
  if (!response.ok) throw new Error(`The proxy script answered with status ${response.status}`);
  const chunks: Uint8Array[] = [];
  let length = 0;
  for await (const chunk of response.body ?? []) {
    chunks.push(chunk);
    length += chunk.length;
    if (length > MAX_SCRIPT_BYTES) throw new Error('The proxy script is too long');
  }
  return new TextDecoder().decode(Buffer.concat(chunks));
}

/** The address that this computer takes towards the internet. Connecting a datagram socket sends nothing. */
async function myIpAddress(): Promise<string> {
  const socket = createSocket('udp4');
  try {
    return await new Promise<string>((resolve, reject) => {
      socket.once('error', reject);
      socket.connect(53, '8.8.8.8', () => resolve(socket.address().address));
    });
  } catch {
    return '127.0.0.1';
  } finally {
    socket.close();
  }
}
