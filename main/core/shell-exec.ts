import { type ChildProcess, spawn as nodeSpawn, type SpawnOptions } from 'node:child_process';
import { StringDecoder } from 'node:string_decoder';
import AsyncLock from 'async-lock';
import { maskCommand, maskSecrets, secretArguments } from './command-mask';
import { Logger } from './logger';
import { Misc } from './misc';
import { type ShellType, scriptCommand, wrapCommand } from './shell-command';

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

export interface RunOptions {
  shellType?: ShellType;
  args?: readonly string[];
  /** Runs of one name wait for each other, and so do all runs without a name. */
  lockName?: string;
  /** Arguments, or parts of them, that no log may show. Values of options such as "--pin" are masked anyway. */
  secrets?: readonly string[];
  options?: {
    /** Milliseconds. Without a number above 0 the run waits as long as the command takes. */
    timeout?: number;
    cwd?: string;
    /** Laid over the program's own environment. */
    env?: NodeJS.ProcessEnv;
    /** Bytes kept of each output stream. */
    maxBuffer?: number;
  };
}

/** A program with its arguments, which no shell reads: the form for every value from outside. */
export type ProgramCommand = readonly [program: string, ...args: string[]];

interface Launch {
  file: string;
  args?: readonly string[];
  settings: SpawnOptions;
  /** The command as logs may show it. */
  shown: string;
}

export const LOCK = 'SHELL_EXEC_LOCK';
export const MAX_BUFFER_SIZE = 20 * 1024 * 1024;

const WATCHDOG_DELAY_MS = 50;
/** What ignores its time-out is ended by force after this time. */
const KILL_DELAY_MS = 1000;
const LOGGED_OUTPUT_LENGTH = 200;

const SHELL_OF_EXTENSION: Record<string, ShellType> = {
  ps1: 'powershell',
  bat: 'cmd',
  sh: 'sh',
  bash: 'bash',
};

export class ShellExec {
  private static instance: ShellExec | undefined;
  readonly lock = new AsyncLock({ maxPending: Number.POSITIVE_INFINITY });

  constructor(private readonly spawn: typeof nodeSpawn = nodeSpawn) {}

  static getInstance(): ShellExec {
    ShellExec.instance ??= new ShellExec();
    return ShellExec.instance;
  }

  /** Runs a text in a shell, or a program with its arguments as they are. */
  async runCmd(cmd: string | ProgramCommand, options: RunOptions = {}): Promise<CmdResponse> {
    log.debug('runCmd(): ENTER');
    const words = typeof cmd === 'string' ? [cmd] : cmd;
    if (!words[0]) return { success: false, error: 'Empty command', stdout: '' };
    const opt = withSecretArguments(options, words);
    log.info(`runCmd(): cmd='${maskWords(words, opt).join(' ')}', options=${describeOptions(opt)}`);
    const response =
      typeof cmd === 'string'
        ? await this.runInShell(opt.shellType ?? (Misc.isWin() ? 'cmd' : 'sh'), cmd, opt)
        : await this.runProgram(cmd, opt);
    log.debug('runCmd(): LEAVE');
    return response;
  }

  async runScript(scriptPath: string, options: RunOptions = {}): Promise<CmdResponse> {
    log.debug('runScript(): ENTER');
    const opt = withSecretArguments(options);
    if (!scriptPath) {
      log.error('runScript(): Empty script path');
      return notRun('');
    }
    log.info(`runScript(): scriptPath='${scriptPath}', options=${describeOptions(opt)}`);
    const extension = scriptPath.slice(scriptPath.lastIndexOf('.') + 1).toLowerCase();
    const shellType = opt.shellType ?? SHELL_OF_EXTENSION[extension] ?? (Misc.isWin() ? 'powershell' : 'sh');
    if ((shellType === 'cmd' || shellType === 'powershell') && !Misc.isWin()) {
      return notRun(`${shellType} scripts are only supported on Windows.`);
    }
    return this.runInShell(shellType, scriptCommand(shellType, scriptPath), opt);
  }

  wrapCommand(shellType: ShellType, cmd: string, args?: readonly string[]): string {
    return wrapCommand(shellType, cmd, args);
  }

  /** Runs a command line that `wrapCommand` made. */
  exec(cmd: string, opt: RunOptions = {}): Promise<CmdResponse> {
    return this.run(shellLaunch(cmd, mask(cmd, opt)), opt);
  }

  maskCmd(command: string): string {
    return maskCommand(command);
  }

  trimStdout(stdout: string, trimLength: number): string {
    if (log.isSillyEnabled() || stdout.length <= trimLength) return stdout;
    return `${stdout.slice(0, trimLength)}...(turn on silly for full output)`;
  }

  /** A command and its outcome, framed for a diagnostics report. */
  decorateShellOutput(cmd: string, response: CmdResponse): string {
    const output = response.stdout.trim();
    const error = response.error.trim();
    const lines = [
      `${'='.repeat(16)} START${'='.repeat(55)}`,
      `Command: ${this.maskCmd(cmd)}`,
      '-'.repeat(70),
    ];
    if (output) lines.push(output);
    if (output && error) lines.push('', '--- Error ---');
    if (error) lines.push(`Error: ${error}`);
    if (!output && !error) lines.push('No output or error');
    return [...lines, `${'='.repeat(16)} END${'='.repeat(55)}`].join('\n');
  }

  private async runInShell(shellType: ShellType, cmd: string, opt: RunOptions): Promise<CmdResponse> {
    const args = opt.args ?? [];
    const line = wrapCommand(shellType, cmd, args);
    // Such a character ends the command line in the middle of the argument.
    if (shellType === 'cmd' && args.some((word) => /[\r\n]/.test(word))) {
      return notRun('Arguments of cmd cannot hold line breaks');
    }
    const shown = wrapCommand(shellType, mask(cmd, opt), maskWords(args, opt));
    return this.run(shellLaunch(line, shown), opt);
  }

  private runProgram([file, ...own]: ProgramCommand, opt: RunOptions): Promise<CmdResponse> {
    const args = [...own, ...(opt.args ?? [])];
    const shown = maskWords([file, ...args], opt).join(' ');
    return this.run({ file, args, settings: {}, shown }, opt);
  }

  private run(launch: Launch, opt: RunOptions): Promise<CmdResponse> {
    const lockName = opt.lockName ? `${LOCK}_${opt.lockName}` : LOCK;
    log.debug(`exec()[${lockName}]: ENTER`);
    return this.lock.acquire(lockName, async () => {
      log.debug(`exec()[${lockName}]: Acquired lock`);
      const response = await this.start(launch, opt);
      logOutcome(
        launch.shown,
        response,
        (text) => this.trimStdout(mask(text, opt), LOGGED_OUTPUT_LENGTH),
        opt,
      );
      log.debug(`exec()[${lockName}]: LEAVE`);
      return response;
    });
  }

  private start({ file, args, settings, shown }: Launch, opt: RunOptions): Promise<CmdResponse> {
    const { timeout = 0, maxBuffer = MAX_BUFFER_SIZE, cwd, env } = opt.options ?? {};
    // Node would repeat the argument in its own message.
    if ([file, ...(args ?? [])].some((word) => word.includes('\0'))) {
      return Promise.resolve(notRun('A command cannot hold a null character'));
    }
    return new Promise((resolve) => {
      let child: ChildProcess;
      try {
        child = this.spawn(file, args ?? [], {
          cwd,
          env: { ...process.env, ...env },
          stdio: 'pipe',
          windowsHide: true,
          // A process group of its own: a time-out must reach whatever the command has started.
          detached: !Misc.isWin(),
          ...settings,
        });
      } catch (error) {
        log.error(`exec(): Exception = ${mask(Misc.getErrMsg(error), opt)}`);
        resolve(notRun(Misc.getErrMsg(error)));
        return;
      }

      const stdout = collect(child.stdout, maxBuffer, 'stdout');
      const stderr = collect(child.stderr, maxBuffer, 'stderr');
      child.stdin?.on('error', () => {});
      child.stdin?.end();

      let timedOut = false;
      const timers: NodeJS.Timeout[] = [];
      const settle = (response: CmdResponse) => {
        for (const timer of timers) clearTimeout(timer);
        resolve(response);
      };

      if (timeout > 0) {
        const endTree = (signal: 'SIGTERM' | 'SIGKILL') => this.signalTree(child, signal);
        timers.push(
          setTimeout(() => {
            timedOut = true;
            endTree('SIGTERM');
            // Not among the timers: children may stay when the command itself has gone.
            setTimeout(() => {
              endTree('SIGKILL');
              child.stdout?.destroy();
              child.stderr?.destroy();
            }, KILL_DELAY_MS);
          }, timeout),
          setTimeout(() => {
            log.error(`exec(): TIMEOUT (${timeout}ms) Killing process: ${shown}, pid=${child.pid}`);
            endTree('SIGTERM');
            const error = `Process timed out after ${timeout + WATCHDOG_DELAY_MS} ms`;
            settle({ success: false, error, stdout: '', code: -1, signal: 'SIGTERM' });
          }, timeout + WATCHDOG_DELAY_MS),
        );
      } else {
        log.debug('exec(): No timeout set');
      }

      child.on('error', (error) => {
        log.error(`exec(): Child ERROR=${mask(error.message, opt)}`);
        settle(notRun(Misc.getErrMsg(error)));
      });
      child.on('close', (code, signal) => {
        log.info(`exec(): Child CLOSE code=${code}, signal=${signal} , pid=${child.pid}`);
        const output = { error: stderr().trim(), stdout: stdout().trim() };
        // A command may answer the signal with an exit code of its own, even with 0.
        if (timedOut) settle({ success: false, ...output, signal: 'SIGTERM' });
        else settle({ success: code === 0, ...output, code: code ?? undefined, signal: signal ?? undefined });
      });
    });
  }

  /** Signals a child and everything that it started. */
  private signalTree(child: ChildProcess, signal: 'SIGTERM' | 'SIGKILL'): void {
    const { pid } = child;
    if (pid === undefined) return;
    const failed = (error: unknown) =>
      log.error(`exec(): Failed to kill process pid=${pid}: ${Misc.getErrMsg(error)}`);
    if (Misc.isWin()) {
      if (child.exitCode !== null) return;
      const settings: SpawnOptions = { stdio: 'ignore', windowsHide: true };
      this.spawn('taskkill', ['/pid', String(pid), '/T', '/F'], settings).on('error', failed);
      return;
    }
    try {
      process.kill(-pid, signal);
    } catch (error) {
      // No such process: all of them have gone already.
      if ((error as NodeJS.ErrnoException).code !== 'ESRCH') failed(error);
    }
  }
}

/** The one instance of the process. */
export const shellExec = ShellExec.getInstance();

function notRun(error: string): CmdResponse {
  return { success: false, error, stdout: '', code: -1 };
}

/** What follows options such as "--pin" counts among the secrets: a command may repeat it in its output. */
function withSecretArguments(opt: RunOptions, program: readonly string[] = []): RunOptions {
  const found = secretArguments([...program, ...(opt.args ?? [])]);
  return { ...opt, secrets: [...(opt.secrets ?? []), ...found] };
}

function mask(text: string, { secrets = [] }: RunOptions): string {
  return maskCommand(maskSecrets(text, secrets));
}

function maskWords(words: readonly string[], opt: RunOptions): string[] {
  return words.map((word) => mask(word, opt));
}

/** The options for the log: without the environment, and without secrets among the arguments. */
function describeOptions(opt: RunOptions): string {
  const { shellType, args, lockName, options } = opt;
  const { env: _, ...settings } = options ?? {};
  return JSON.stringify({
    shellType,
    args: args && maskWords(args, opt).join(' '),
    lockName,
    options: options && settings,
  });
}

/** Has the command line reach the shell it names exactly as it was built. */
function shellLaunch(line: string, shown: string): Launch {
  if (!Misc.isWin()) return { file: line, settings: { shell: true }, shown };
  // An interpreter around the named shell would read the quotes and signs of its text a first time.
  const blank = `${line} `.indexOf(' ');
  const rest = line.slice(blank + 1);
  return { file: line.slice(0, blank), args: [rest], settings: { windowsVerbatimArguments: true }, shown };
}

/** Gathers a stream up to a limit. What comes after it is read and dropped, so that the command can end. */
function collect(stream: NodeJS.ReadableStream | null, limit: number, name: string): () => string {
  const chunks: Buffer[] = [];
  let room = limit;
  stream?.on('data', (chunk: Buffer) => {
    if (room > 0) chunks.push(chunk.subarray(0, room));
    if (room >= 0 && chunk.length > room) log.warn(`exec(): ${name} is cut after ${limit} bytes`);
    room = chunk.length > room ? -1 : room - chunk.length;
  });
  return () => new StringDecoder('utf8').write(Buffer.concat(chunks));
}

function logOutcome(
  shown: string,
  response: CmdResponse,
  trim: (text: string) => string,
  opt: RunOptions,
): void {
  if (response.success) {
    log.info(`exec(): ${shown} command executed successfully stdout = ${trim(response.stdout)}`);
    return;
  }
  const indent = ' '.repeat(15);
  log.error(
    [
      `exec(): ${shown} failed:`,
      `${indent}code   = ${response.code},`,
      `${indent}signal = ${response.signal},`,
      `${indent}stderr = ${mask(response.error, opt)}`,
      `${indent}stdout = ${mask(response.stdout, opt)}`,
    ].join('\n'),
  );
}
