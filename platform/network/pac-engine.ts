import { readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';

/** One question to a script. It can't wait for the network, so `ask` throws where an answer isn't there yet. */
export interface ScriptRun {
  /** The IPv4 address of a host, or of this computer if none is named. Null when there is none. */
  ask(host?: string): string | null;
  /** A script holds up the program while it runs. */
  leftMs: number;
}

export type FindProxy = (url: URL, run: ScriptRun) => string;

const MEMORY_LIMIT = 64 * 1024 * 1024;

/** They run with the script, where its time limit holds: one pattern can take longer than anybody lives. */
const INNER_FUNCTIONS = String.raw`
function isResolvable(host) { return dnsResolve(host) !== null; }
function isInNet(host, net, mask) {
  function toBits(address) {
    return address.split('.').reduce(function (bits, byte) { return bits * 256 + Number(byte); }, 0);
  }
  var address = dnsResolve(host);
  return address !== null && ((toBits(address) ^ toBits(net)) & toBits(mask)) === 0;
}
function shExpMatch(text, pattern) {
  var expression = String(pattern).replace(/\./g, '\\.').replace(/\?/g, '.').replace(/\*/g, '.*');
  return new RegExp('^' + expression + '$').test(text);
}`;

/** Loads a script as it is into an engine of its own. */
export async function startPacScript(source: string, firstRun: ScriptRun): Promise<FindProxy> {
  // Only who uses such a script pays for its engine.
  const [{ sandbox }, { QuickJS }] = await Promise.all([import('pac-resolver'), import('quickjs-wasi')]);
  const wasm = await readFile(createRequire(import.meta.url).resolve('quickjs-wasi/quickjs.wasm'));
  let run = firstRun;
  let startedAt = 0;
  const interruptHandler = () => performance.now() - startedAt > run.leftMs;
  const engine = await QuickJS.create({ wasm, memoryLimit: MEMORY_LIMIT, interruptHandler });

  const limited = <T>(current: ScriptRun, work: () => T): T => {
    run = current;
    startedAt = performance.now();
    try {
      return engine.withScope(work);
    } finally {
      run.leftMs -= performance.now() - startedAt;
    }
  };
  const define = (name: string, answer: (...values: never[]) => unknown) => {
    const call = engine.newFunction(name, (...values) =>
      engine.hostToHandle(answer(...(values.map((value) => engine.dump(value)) as never[]))),
    );
    engine.setProp(engine.global, name, call);
  };

  limited(firstRun, () => {
    const { dateRange, dnsDomainIs, dnsDomainLevels, isPlainHostName, localHostOrDomainIs } = sandbox;
    const { timeRange, weekdayRange } = sandbox;
    const outer = { dateRange, dnsDomainIs, dnsDomainLevels, isPlainHostName, localHostOrDomainIs };
    for (const [name, answer] of Object.entries({ ...outer, timeRange, weekdayRange })) define(name, answer);
    define('alert', () => {});
    define('myIpAddress', () => run.ask() ?? '127.0.0.1');
    define('dnsResolve', (host: unknown) => run.ask(String(host)));
    engine.evalCode(INNER_FUNCTIONS);
    engine.evalCode(source, 'proxy.pac');
  });
  return (url, nextRun) =>
    limited(nextRun, () => {
      const find = engine.evalCode('FindProxyForURL');
      const host = url.hostname.replace(/^\[|\]$/g, '');
      const answer = engine.callFunction(
        find,
        engine.undefined,
        engine.newString(url.href),
        engine.newString(host),
      );
      return String(engine.dump(answer) ?? 'DIRECT');
    });
}
