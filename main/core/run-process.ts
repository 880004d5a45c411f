import type { ChildProcess, spawn as nodeSpawn, SpawnOptions } from 'node:child_process';
import { decodeOutput } from '../../platform/host/console-text';
import { Logger } from './logger';
import { Misc } from './misc';

const log = Logger.getLogger('ShellExec');

/** What became of a command. A command that fails is a result too, never an exception. */
export interface CmdResponse {
  /** True exactly when the command ended with exit code 0. */
  success: boolean;
  error: string;
  stdout: string;
  /** -1 when the run came to no exit, absent when a signal ended the command. */
  code?: number;
  /** "SIGTERM" always tells of a time-out. */
  signal?: string;
}

export interface ProcessOptions {
  /** Milliseconds. Without a number above 0 the run waits as long as the command takes. */
  timeout?: number;
  /** Ends the command before its time, as a time-out would. */
  abort?: AbortSignal;
  cwd?: string;
  /** Laid over the program's own environment. */
  env?: NodeJS.ProcessEnv;
  /** Bytes kept of each output stream. */
  maxBuffer?: number;
}

export interface Launch {
  file: string;
  args?: readonly string[];
  settings: SpawnOptions;
  /** What the command reads from its standard input. */
  input?: string;
  /** The command as logs may show it. */
  shown: string;
}

export const MAX_BUFFER_SIZE = 20 * 1024 * 1024;

const WATCHDOG_DELAY_MS = 50;
/** After its end a command's last output arrives at once, unless it has left a program running that holds the streams. */
const LAST_OUTPUT_MS = 500;
/** What ignores its time-out is ended by force after this time. */
const KILL_DELAY_MS = 1000;

/** Runs one process to its end, or to that of its time. `mask` takes the secrets out of a text for the log. */
export async function runProcess(
  spawn: typeof nodeSpawn,
  { file, args = [], settings, input, shown }: Launch,
  { timeout = 0, abort, maxBuffer = MAX_BUFFER_SIZE, cwd, env }: ProcessOptions,
  mask: (text: string) => string,
): Promise<CmdResponse> {
  // Node would repeat the argument in its own message.
  if ([file, ...args].some((word) => word.includes('\0'))) {
    return notRun('A command cannot hold a null character');
  }
  if (abort?.aborted) return { ...notRun(''), signal: 'SIGTERM' };
  let child: ChildProcess;
  try {
    child = spawn(file, args, {
      cwd,
      env: { ...process.env, ...env },
      stdio: 'pipe',
      windowsHide: true,
      // A process group of its own: a time-out must reach whatever the command has started.
      detached: !Misc.isWin(),
      ...settings,
    });
  } catch (error) {
    log.error(`exec(): Exception = ${mask(Misc.getErrMsg(error))}`);
    return notRun(Misc.getErrMsg(error));
  }
  const stdout = collect(child.stdout, maxBuffer, 'stdout');
  const stderr = collect(child.stderr, maxBuffer, 'stderr');
  child.stdin?.on('error', () => {});
  child.stdin?.end(input);

  return new Promise((resolve) => {
    let isTimedOut = false;
    const timers: NodeJS.Timeout[] = [];
    const endByTime = () => {
      isTimedOut = true;
      endTree(spawn, child);
    };
    abort?.addEventListener('abort', endByTime);
    const settle = (response: CmdResponse) => {
      for (const timer of timers) clearTimeout(timer);
      abort?.removeEventListener('abort', endByTime);
      resolve(response);
    };

    if (timeout > 0) {
      const giveUp = () => {
        log.error(`exec(): TIMEOUT (${timeout}ms) Killing process: ${shown}, pid=${child.pid}`);
        signalTree(spawn, child, 'SIGTERM');
        const error = `Process timed out after ${timeout + WATCHDOG_DELAY_MS} ms`;
        settle({ success: false, error, stdout: '', code: -1, signal: 'SIGTERM' });
      };
      timers.push(setTimeout(endByTime, timeout), setTimeout(giveUp, timeout + WATCHDOG_DELAY_MS));
    } else {
      log.debug('exec(): No timeout set');
    }

    child.on('error', (error) => {
      log.error(`exec(): Child ERROR=${mask(error.message)}`);
      settle(notRun(Misc.getErrMsg(error)));
    });
    const end = (code: number | null, signal: NodeJS.Signals | null) => {
      log.info(`exec(): Child CLOSE code=${code}, signal=${signal} , pid=${child.pid}`);
      const output = { error: stderr().trim(), stdout: stdout().trim() };
      // A command may answer the signal with an exit code of its own, even with 0.
      if (isTimedOut) settle({ success: false, ...output, signal: 'SIGTERM' });
      else settle({ success: code === 0, ...output, code: code ?? undefined, signal: signal ?? undefined });
    };
    child.on('close', end);
    // What is in the pipes is read before `setImmediate`, however late the timer goes off.
    child.on('exit', (...how) => timers.push(setTimeout(() => setImmediate(end, ...how), LAST_OUTPUT_MS)));
  });
}

export function notRun(error: string): CmdResponse {
  return { success: false, error, stdout: '', code: -1 };
}

/**
 * Gathers a stream up to a limit, or until its text is asked for. What comes after that is read and dropped: whoever
 * writes it must not wait, or end for want of a reader.
 */
function collect(stream: NodeJS.ReadableStream | null, limit: number, name: string): () => string {
  let chunks: Buffer[] = [];
  let room = limit;
  stream?.on('data', (chunk: Buffer) => {
    if (room > 0) chunks.push(chunk.subarray(0, room));
    if (room >= 0 && chunk.length > room) log.warn(`exec(): ${name} is cut after ${limit} bytes`);
    room = chunk.length > room ? -1 : room - chunk.length;
  });
  return () => {
    const text = decodeOutput(Buffer.concat(chunks));
    chunks = [];
    room = -1;
    return text;
  };
}

/** The force comes whether or not the command itself has gone by then: its children may have stayed. */
function endTree(spawn: typeof nodeSpawn, child: ChildProcess): void {
  signalTree(spawn, child, 'SIGTERM');
  setTimeout(() => {
    signalTree(spawn, child, 'SIGKILL');
    child.stdout?.destroy();
    child.stderr?.destroy();
  }, KILL_DELAY_MS);
}

/** Signals a child and everything that it started. */
function signalTree(spawn: typeof nodeSpawn, child: ChildProcess, signal: 'SIGTERM' | 'SIGKILL'): void {
  const { pid } = child;
  if (pid === undefined) return;
  const failed = (error: unknown) =>
    log.error(`exec(): Failed to kill process pid=${pid}: ${Misc.getErrMsg(error)}`);
  if (Misc.isWin()) {
    if (child.exitCode !== null) return;
    const settings: SpawnOptions = { stdio: 'ignore', windowsHide: true };
    spawn('taskkill', ['/pid', String(pid), '/T', '/F'], settings).on('error', failed);
    return;
  }
  try {
    process.kill(-pid, signal);
  } catch (error) {
    // No such process: all of them have gone already.
    if ((error as NodeJS.ErrnoException).code !== 'ESRCH') failed(error);
  }
}
