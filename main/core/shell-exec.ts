import { spawn as nodeSpawn } from 'node:child_process';
import { maskCommand, maskSecrets, secretArguments } from './command-mask';
import { Lock } from './lock';
import { Logger } from './logger';
import { Misc } from './misc';
import { once } from './once';
import { type CmdResponse, type Launch, notRun, type ProcessOptions, runProcess } from './run-process';
import { type ShellType, scriptCommand, scriptEnd, wrapCommand } from './shell-command';

export { type CmdResponse, MAX_BUFFER_SIZE } from './run-process';

const log = Logger.getLogger('ShellExec');

export interface RunOptions {
  shellType?: ShellType;
  args?: readonly string[];
  /** Runs of one name wait for each other, and so do all runs without a name. */
  lockName?: string;
  /** Arguments, or parts of them, that no log may show. Values of options such as "--pin" are masked anyway. */
  secrets?: readonly string[];
  /** The output holds secrets that can't be named beforehand: the caller logs what of it may be seen. */
  hidesOutput?: boolean;
  /**
   * One of the programs that ship with this one: they take their arguments by standard input too, where other users of
   * the computer can't read them.
   */
  isCompanion?: boolean;
  options?: ProcessOptions;
}

/** A program with its arguments, which no shell reads: the form for every value from outside. */
export type ProgramCommand = readonly [program: string, ...args: string[]];

const LOCK = 'SHELL_EXEC_LOCK';

const LOGGED_OUTPUT_LENGTH = 200;

const SHELL_OF_EXTENSION: Record<string, ShellType> = {
  ps1: 'powershell',
  bat: 'cmd',
  sh: 'sh',
  bash: 'bash',
};

/** Runs commands and scripts, through a shell or without one, and keeps their secrets out of the log. */
export class ShellExec {
  static readonly getInstance = once(() => new ShellExec());
  readonly lock = new Lock();

  constructor(private readonly spawn: typeof nodeSpawn = nodeSpawn) {}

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
    return this.runInShell(shellType, scriptCommand(shellType, scriptPath), opt, scriptEnd(shellType));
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

  private async runInShell(
    shellType: ShellType,
    cmd: string,
    opt: RunOptions,
    end?: string,
  ): Promise<CmdResponse> {
    const args = opt.args ?? [];
    const line = wrapCommand(shellType, cmd, args, end);
    // Such a character ends the command line in the middle of the argument.
    if (shellType === 'cmd' && args.some((word) => /[\r\n]/.test(word))) {
      return notRun('Arguments of cmd cannot hold line breaks');
    }
    const shown = wrapCommand(shellType, mask(cmd, opt), maskWords(args, opt), end);
    return this.run(shellLaunch(line, shown), opt);
  }

  private runProgram([program, ...own]: ProgramCommand, opt: RunOptions): Promise<CmdResponse> {
    const args = [...own, ...(opt.args ?? [])];
    // Started hidden, a program hides its first window too, and there the installer of Windows asks.
    const settings = { windowsHide: program !== 'msiexec' };
    const launch = { settings, shown: maskWords([program, ...args], opt).join(' ') };
    if (!opt.isCompanion) return this.run({ file: program, args, ...launch }, opt);
    const input = JSON.stringify(args);
    if (Misc.isWin()) return this.run({ file: program, args: ['--stdin'], input, ...launch }, opt);
    // Elsewhere they are scripts, and what starts at login finds no Node.js on its PATH.
    return this.run({ file: process.execPath, args: [program, '--stdin'], input, ...launch }, opt);
  }

  private run(launch: Launch, opt: RunOptions): Promise<CmdResponse> {
    const lockName = opt.lockName ? `${LOCK}_${opt.lockName}` : LOCK;
    log.debug(`exec()[${lockName}]: ENTER`);
    return this.lock.acquire(lockName, async () => {
      log.debug(`exec()[${lockName}]: Acquired lock`);
      const response = await runProcess(this.spawn, launch, opt.options ?? {}, (text) => mask(text, opt));
      this.logOutcome(launch.shown, response, opt);
      log.debug(`exec()[${lockName}]: LEAVE`);
      return response;
    });
  }

  private logOutcome(shown: string, response: CmdResponse, opt: RunOptions): void {
    const { success, code, signal } = response;
    const stdout = opt.hidesOutput ? '(hidden)' : mask(response.stdout, opt);
    if (success) {
      const output = this.trimStdout(stdout, LOGGED_OUTPUT_LENGTH);
      log.info(`exec(): ${shown} command executed successfully stdout = ${output}`);
      return;
    }
    const stderr = mask(response.error, opt);
    const lines = [`code   = ${code},`, `signal = ${signal},`, `stderr = ${stderr}`, `stdout = ${stdout}`];
    log.error([`exec(): ${shown} failed:`, ...lines.map((line) => ' '.repeat(15) + line)].join('\n'));
  }
}

/** The one instance of the process. */
export const shellExec = ShellExec.getInstance();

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
