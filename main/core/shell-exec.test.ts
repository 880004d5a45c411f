import { execFileSync, type SpawnOptions, type spawn } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { Misc } from './misc';
import { type ProgramCommand, ShellExec, shellExec } from './shell-exec';

const logged = vi.hoisted(() => ({ lines: [] as string[], silly: false }));
vi.mock('./logger', () => {
  const write = (message: string) => logged.lines.push(message);
  const logger = { error: write, warn: write, info: write, debug: write, silly: write };
  return { Logger: { getLogger: () => ({ ...logger, isSillyEnabled: () => logged.silly }) } };
});

const folder = mkdtempSync(join(homedir(), 'scripts-'));
const PRINT_ARGUMENTS = 'process.stdout.write(JSON.stringify(process.argv.slice(1)))';

const NASTY = [
  '',
  'two words',
  `it's "quoted"`,
  '; echo broken',
  '&& echo broken',
  '$(echo broken)',
  '`echo broken`',
  '$HOME %PATH% !x!',
  'a\nb',
  '\\',
  '*',
  '--',
  'ü€',
];

function isRunning(pid: number): boolean {
  try {
    // A zombie is gone, whether or not its parent has asked for it.
    return !execFileSync('ps', ['-o', 'stat=', '-p', String(pid)], { encoding: 'utf8' }).startsWith('Z');
  } catch {
    return false;
  }
}

beforeEach(() => {
  logged.lines.length = 0;
  logged.silly = false;
});

describe('on this system', () => {
  it.each(['sh', 'bash'] as const)(
    'hands every argument through %s as one unchanged word',
    async (shellType) => {
      const response = await shellExec.runCmd(`'${process.execPath}' -e '${PRINT_ARGUMENTS}' --`, {
        shellType,
        args: NASTY,
      });
      expect(JSON.parse(response.stdout)).toEqual(NASTY);
    },
  );

  it('hands every argument of a program over as it is', async () => {
    const command: ProgramCommand = [process.execPath, '-e', PRINT_ARGUMENTS, '--', ...NASTY];
    const response = await shellExec.runCmd(command);
    expect(JSON.parse(response.stdout)).toEqual(NASTY);
  });

  it('runs the programs that ship with this one where PATH has no Node.js', async () => {
    const program = join(folder, 'companion');
    writeFileSync(program, '#!/usr/bin/env node\nprocess.stdin.pipe(process.stdout)', { mode: 0o700 });
    const response = await shellExec.runCmd([program, 'first'], {
      args: ['second'],
      isCompanion: true,
      options: { env: { PATH: folder } },
    });
    expect(response).toMatchObject({ success: true, stdout: '["first","second"]' });
  });

  it.each([
    {
      name: 'exit code 0',
      cmd: 'echo " out "; echo err >&2',
      is: { success: true, stdout: 'out', error: 'err', code: 0 },
    },
    {
      name: 'another exit code',
      cmd: 'echo no >&2; exit 3',
      is: { success: false, stdout: '', error: 'no', code: 3 },
    },
    {
      name: 'a signal',
      cmd: ['sh', '-c', 'kill -KILL $$'] as ProgramCommand,
      is: { success: false, signal: 'SIGKILL', code: undefined },
    },
    { name: 'an empty command', cmd: '', is: { success: false, error: 'Empty command', stdout: '' } },
    {
      name: 'a program that is not there',
      cmd: ['/no/such/program'] as ProgramCommand,
      is: { success: false, stdout: '', code: -1, error: expect.stringContaining('ENOENT') },
    },
    {
      name: 'a null character',
      cmd: ['echo', 'a\0b'] as ProgramCommand,
      is: { success: false, stdout: '', code: -1 },
    },
  ])('reports $name', async ({ cmd, is }) => {
    expect(await shellExec.runCmd(cmd)).toMatchObject(is);
  });

  it('adds the given variables to its own environment, and starts in the given folder', async () => {
    const response = await shellExec.runCmd(['sh', '-c', 'echo "$COLOUR $HOME"; pwd'], {
      options: { env: { COLOUR: 'blue' }, cwd: folder },
    });
    expect(response.stdout).toBe(`blue ${homedir()}\n${folder}`);
  });

  it('keeps no more output than allowed and still lets the command end', async () => {
    const response = await shellExec.runCmd('head -c 300000 /dev/zero | tr "\\0" x; echo done >&2', {
      options: { maxBuffer: 1000 },
    });
    expect(response).toEqual({ success: true, stdout: 'x'.repeat(1000), error: 'done', code: 0 });
  });

  it('waits for the end of a command, not for that of a program which it leaves running', async () => {
    const response = await shellExec.runCmd('sleep 30 & echo $!', { options: { timeout: 20_000 } });
    expect(response).toMatchObject({ success: true, code: 0 });
    const left = Number(response.stdout);
    expect(isRunning(left)).toBe(true);
    process.kill(left);
  });

  it('ends a command at its time-out and keeps what it has written', async () => {
    const started = Date.now();
    const response = await shellExec.runCmd('echo begun; sleep 20; echo ended', {
      options: { timeout: 300 },
    });
    expect(response).toMatchObject({ success: false, signal: 'SIGTERM' });
    expect(response.stdout).not.toContain('ended');
    expect(Date.now() - started).toBeLessThan(15_000);
  });

  it('does not call a command successful that answers its time-out with exit code 0', async () => {
    const response = await shellExec.runCmd(
      ['sh', '-c', 'trap "exit 0" TERM; while :; do sleep 0.01; done'],
      {
        options: { timeout: 300 },
      },
    );
    expect(response).toMatchObject({ success: false, signal: 'SIGTERM' });
  });

  it('removes a script that ignores its time-out, with all its children', async () => {
    const script = join(folder, 'stubborn.sh');
    const pids = join(folder, 'pids');
    writeFileSync(
      script,
      `trap '' TERM\nsleep 30 > /dev/null 2>&1 &\necho $$ $! > "$1"\nwhile :; do sleep 0.1; done\n`,
      { mode: 0o700 },
    );

    const response = await shellExec.runScript(script, { args: [pids], options: { timeout: 1500 } });

    expect(response).toEqual({
      success: false,
      error: 'Process timed out after 1550 ms',
      stdout: '',
      code: -1,
      signal: 'SIGTERM',
    });
    const started = readFileSync(pids, 'utf8').trim().split(' ').map(Number);
    expect(started).toHaveLength(2);
    await vi.waitFor(() => expect(started.filter(isRunning)).toEqual([]), { timeout: 15_000, interval: 100 });
  });

  it('runs commands of one lock one after the other, and other locks beside them', async () => {
    const order: string[] = [];
    const run = async (name: string, seconds: number, lockName?: string) => {
      await shellExec.runCmd(['sleep', String(seconds)], { lockName });
      order.push(name);
    };
    await Promise.all([run('first', 1), run('second', 0), run('own lock', 0.1, 'mine')]);
    expect(order).toEqual(['own lock', 'first', 'second']);
  });

  it('starts a script whose path holds blanks, quotes and a substitution', async () => {
    const script = join(folder, `my "own" it's $(touch broken).SH`);
    writeFileSync(script, 'echo "ran $1"', { mode: 0o700 });
    expect(await shellExec.runScript(script, { args: ['a b'], options: { cwd: folder } })).toMatchObject({
      success: true,
      stdout: 'ran a b',
    });
    expect(existsSync(join(folder, 'broken'))).toBe(false);
  });

  it.each([
    { path: '', error: '' },
    { path: '/tmp/x.ps1', error: 'powershell scripts are only supported on Windows.' },
    { path: '/tmp/x.BAT', error: 'cmd scripts are only supported on Windows.' },
  ])('does not run the script "$path"', async ({ path, error }) => {
    expect(await shellExec.runScript(path)).toEqual({ success: false, error, stdout: '', code: -1 });
  });

  it('refuses an unknown shell with an exception', async () => {
    await expect(shellExec.runCmd('ls', { shellType: 'fish' as 'sh' })).rejects.toThrow(
      'Unsupported shell type: fish',
    );
  });
});

describe('secrets', () => {
  it.each([
    { command: 'tool --pin 1234', masked: 'tool --pin ***' },
    { command: 'tool --pin 1 --pin "2 \\" 3" x', masked: 'tool --pin *** --pin *** x' },
    { command: "tool --pin=a' b 'c --so-pin=1 y", masked: 'tool --pin=*** --so-pin=*** y' },
    { command: 'tool --bkpswd="never closed x', masked: 'tool --bkpswd=***' },
    { command: 'tool --newPassphrase=p --mapping m', masked: 'tool --newPassphrase=*** --mapping m' },
    { command: 'tool --proxyPassword  p --proxy h', masked: 'tool --proxyPassword *** --proxy h' },
  ])('masks $command', ({ command, masked }) => {
    expect(shellExec.maskCmd(command).replaceAll(/ +/g, ' ')).toBe(masked);
  });

  it.each([
    { name: 'an option before its value', args: ['--pin', "S3cret o'ne"] },
    { name: 'an option with its value', args: ['--so-pin=S3cret one', 'x'] },
  ])('never reach the log from a wrapped line with $name', async ({ args }) => {
    await shellExec.exec(shellExec.wrapCommand('sh', 'true', args));
    expect(logged.lines.join()).toContain('executed successfully');
    expect(logged.lines.join()).not.toMatch(/S3cret|ne\b/);
  });

  it.each([
    {
      name: 'a program',
      cmd: ['sh', '-c', 'echo "$*"; echo "$*" >&2; exit $0', '1', '-P', 'S3cret'] as ProgramCommand,
    },
    { name: 'a successful program', cmd: ['echo', '-P', 'S3cret', '--pin', 'S3cret 2'] as ProgramCommand },
    {
      name: 'a shell text',
      cmd: 'echo --pin S3cret',
      args: ['--pin', "S3c'ret", '--so-pin=S3cret', 'S3cret'],
    },
    { name: 'a program that cannot start', cmd: ['/none/S3cret', 'S3cret'] as ProgramCommand },
    {
      name: 'output that repeats secret options',
      cmd: [
        'sh',
        '-c',
        'echo "wrong: $2, $3" >&2; exit 1',
        '-',
        '--pin',
        'S3c one',
        '--bkpswd=S3c two',
      ] as ProgramCommand,
    },
  ])('never reach the log from $name, even at the lowest level', async ({ cmd, args }) => {
    logged.silly = true;
    await shellExec.runCmd(cmd, { args, secrets: ['S3cret'], options: { env: { TOKEN_PIN: 'S3cret' } } });
    expect(logged.lines.length).toBeGreaterThan(4);
    expect(logged.lines.join('\n')).not.toMatch(/S3c|TOKEN_PIN/);
  });
});

describe('reports', () => {
  const top = `================ START${'='.repeat(55)}\nCommand: x --pin ***\n${'-'.repeat(70)}\n`;
  const bottom = `\n================ END${'='.repeat(55)}`;
  it.each([
    { stdout: ' out\n', error: 'bad ', body: 'out\n\n--- Error ---\nError: bad' },
    { stdout: '', error: 'bad', body: 'Error: bad' },
    { stdout: '', error: '', body: 'No output or error' },
  ])('frame output "$stdout" and error "$error"', ({ stdout, error, body }) => {
    expect(shellExec.decorateShellOutput('x --pin 1', { success: true, stdout, error })).toBe(
      top + body + bottom,
    );
  });
});

describe('on Windows', () => {
  /** Nobody has it: the force after the time-out comes when the test is over, and is meant for real then. */
  const PID = 2 ** 30;
  beforeEach(() => vi.spyOn(Misc, 'isWin').mockReturnValue(true));
  afterEach(() => vi.restoreAllMocks());

  /** A runner whose commands end when told, and that records what it was asked to start. */
  function recorder(endsByItself: boolean) {
    const started: string[] = [];
    const hidden: (boolean | undefined)[] = [];
    const runner = (file: string, args: string[], { windowsHide }: SpawnOptions) => {
      started.push([file, ...args].join(' '));
      hidden.push(windowsHide);
      const child = Object.assign(new EventEmitter(), { pid: PID, exitCode: null });
      if (endsByItself) queueMicrotask(() => child.emit('close', 0, null));
      return child;
    };
    return { started, hidden, shell: new ShellExec(runner as unknown as typeof spawn) };
  }

  it.each([
    {
      name: 'cmd for a command',
      run: (shell: ShellExec) =>
        shell.runCmd('dir', { args: ['getErrorMsg', 'de-DE', 'a "b" & %X%', 'c\\'] }),
      line: 'cmd /D /C "chcp 65001 > nul && mode con:cols=9999 lines=9999 && dir getErrorMsg de-DE "a ""b"" & %%cd:~,%X%%cd:~,%" "c\\\\""',
    },
    {
      name: 'PowerShell for a script',
      run: (shell: ShellExec) => shell.runScript("C:\\it's\\x.PS1", { args: ['"q" ’$x'] }),
      line:
        'powershell -NoProfile -ExecutionPolicy RemoteSigned -Command "try { $OutputEncoding = [Console]::OutputEncoding = ' +
        '[System.Text.Encoding]::UTF8; $Host.UI.RawUI.BufferSize = New-Object Management.Automation.Host.Size(9999, 9999) } catch {}; ' +
        `& 'C:\\it''s\\x.PS1' '\\"q\\" ’’$x'; if (-not $?) { if ($LASTEXITCODE) { exit $LASTEXITCODE }; exit 1 }"`,
    },
  ])('takes $name', async ({ run, line }) => {
    const { started, shell } = recorder(true);
    expect(await run(shell)).toMatchObject({ success: true });
    expect(started).toEqual([line]);
  });

  it('hides the consoles of tools, and never the window in which the installer asks', async () => {
    const { hidden, shell } = recorder(true);
    for (const program of ['certutil', 'msiexec']) await shell.runCmd([program]);
    await shell.runCmd('dir');
    expect(hidden).toEqual([true, false, true]);
  });

  it('ends the whole process tree at a time-out', async () => {
    const { started, shell } = recorder(false);
    const response = await shell.runCmd(['tool.exe'], { options: { timeout: 20 } });
    expect(response).toMatchObject({ code: -1, signal: 'SIGTERM', error: 'Process timed out after 70 ms' });
    expect(started.slice(0, 2)).toEqual(['tool.exe', `taskkill /pid ${PID} /T /F`]);
  });
});
