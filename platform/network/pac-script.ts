import { createSocket } from 'node:dgram';
import { lookup } from 'node:dns/promises';
import { readFile } from 'node:fs/promises';
import type { IncomingMessage } from 'node:http';
import { setTimeout as delay } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { type FindProxy, type ScriptRun, startPacScript } from './pac-engine';
import { unpacked } from './unpacked';

/** Answers which proxies lead to an address, in the form "PROXY one:8080; DIRECT". */
export type PacScript = (url: URL) => Promise<string>;

/** What a script was told of hosts, and of this computer under no name. */
type Answers = Map<string | undefined, string | null>;

/** Gives the answer of a server in the company's own network, and under its own authority. */
export type Download = (address: string, signal: AbortSignal) => Promise<IncomingMessage>;

const LOAD_TIMEOUT_MS = 10_000;
/** Far above any real script. A server that goes on for ever would fill the memory. */
const MAX_SCRIPT_BYTES = 16 * 1024 * 1024;
const MAX_RUN_MS = 2_000;
/** Where only the proxy knows the names outside, the look-up of each may end in silence. */
const LOOKUP_TIMEOUT_MS = 3_000;
/** A script may look up many names. */
const ANSWER_TIMEOUT_MS = 30_000;

/** Scripts are loaded anew all the time and seldom change, and a long one takes seconds to compile. */
let latest: { source: string; loading: Promise<{ result: FindProxy; answers: Answers }> } | undefined;

export async function loadPacScript(
  address: string,
  download: Download,
  timeoutMs = LOAD_TIMEOUT_MS,
): Promise<PacScript> {
  const source = await readSource(address, download, timeoutMs);
  let script = latest;
  if (script?.source !== source || !(await script.loading.then(isCurrent, () => false))) {
    script = { source, loading: withAnswers((run) => startPacScript(source, run)) };
    latest = script;
  }
  const { result: findProxy } = await script.loading;
  return async (url) => {
    // Of an encrypted request the script, often loaded in the clear, must learn no more than the host.
    const shown = url.protocol === 'https:' ? new URL(url.origin) : new URL(url);
    shown.username = '';
    shown.password = '';
    return (await withAnswers((run) => findProxy(shown, run))).result;
  };
}

/** An address that a script has kept is wrong once the computer is in another network. */
async function isCurrent({ answers }: { answers: Answers }): Promise<boolean> {
  for (const [host, address] of answers) if ((await findAddress(host)) !== address) return false;
  return true;
}

/** Scripts expect answers at once. So each runs as it is, and again whenever one has come that it asked for. */
async function withAnswers<T>(
  work: (run: ScriptRun) => T | Promise<T>,
): Promise<{ result: T; answers: Answers }> {
  const answers: Answers = new Map();
  const missing: (string | undefined)[] = [];
  const run: ScriptRun = {
    leftMs: MAX_RUN_MS,
    ask(host) {
      const answer = answers.get(host);
      if (answer !== undefined) return answer;
      missing.push(host);
      throw new Error('The answer is not there yet');
    },
  };
  const endsAt = performance.now() + ANSWER_TIMEOUT_MS;
  while (performance.now() < endsAt) {
    try {
      const result = await work(run);
      if (missing.length === 0) return { result, answers };
    } catch (error) {
      if (missing.length === 0) throw error;
    }
    const [host] = missing.splice(0);
    answers.set(host, await findAddress(host));
  }
  throw new Error('The proxy script gave no answer in time');
}

async function readSource(address: string, download: Download, timeoutMs: number): Promise<string> {
  if (address.startsWith('file:')) return readFile(fileURLToPath(address), 'utf8');
  if (address.startsWith('data:')) return (await fetch(address)).text();
  const response = await download(address, AbortSignal.timeout(timeoutMs));
  if (response.statusCode !== 200) {
    response.destroy();
    throw new Error(`The proxy script answered with status ${response.statusCode}`);
  }
  const chunks: Uint8Array[] = [];
  let length = 0;
  for await (const chunk of unpacked(response)) {
    chunks.push(chunk);
    length += chunk.length;
    if (length > MAX_SCRIPT_BYTES) throw new Error('The proxy script is too long');
  }
  return new TextDecoder().decode(Buffer.concat(chunks));
}

function findAddress(host: string | undefined): Promise<string | null> {
  if (host === undefined) return findOwnAddress();
  const late = delay(LOOKUP_TIMEOUT_MS, null, { ref: false });
  const found = lookup(host, { family: 4 }).then(
    ({ address }) => address,
    () => null,
  );
  return Promise.race([found, late]);
}

/** The address that this computer takes towards the internet. Connecting a datagram socket sends nothing. */
async function findOwnAddress(): Promise<string | null> {
  const socket = createSocket('udp4');
  try {
    return await new Promise<string>((resolve, reject) => {
      socket.once('error', reject);
      socket.connect(53, '8.8.8.8', () => resolve(socket.address().address));
    });
  } catch {
    return null;
  } finally {
    socket.close();
  }
}
