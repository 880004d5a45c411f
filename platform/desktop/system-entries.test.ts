import { mkdtempSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { startMacScreen } from '../../testbed/mac-screen';
import { run as runNow } from './run';
import { SystemEntries } from './system-entries';

const name = 'Test Program';

it('registers the scheme on Windows with the address as one argument', async () => {
  const commands: string[][] = [];
  const entries = new SystemEntries({
    name,
    command: ['C:\\Program Files\\node.exe', 'C:\\main.js'],
    system: 'win32',
    run: async (program, args) => {
      commands.push([program, ...args]);
      return args[0] === 'query' ? '(Default) REG_SZ "C:\\Program Files\\node.exe" "C:\\main.js" "%1"' : '';
    },
  });
  expect(await entries.registerUriScheme('hvkeyward')).toBe(true);
  const key = 'HKCU\\Software\\Classes\\hvkeyward\\shell\\open\\command';
  const value = '"C:\\Program Files\\node.exe" "C:\\main.js" "%1"';
  expect(commands).toContainEqual(['reg', 'add', key, '/ve', '/d', value, '/f']);
});

it('has Windows open a kind of file with the program', async () => {
  const commands: string[] = [];
  const run = async (program: string, args: string[]) => {
    commands.push([program, ...args].join(' '));
    return '';
  };
  const entries = new SystemEntries({ name, command: ['C:\\node.exe'], system: 'win32', run });
  await entries.registerFileType('smpb');
  const classes = 'reg add HKCU\\Software\\Classes';
  expect(commands).toEqual([
    `${classes}\\test-program-smpb\\shell\\open\\command /ve /d "C:\\node.exe" "%1" /f`,
    `${classes}\\.smpb /ve /d test-program-smpb /f`,
  ]);
});

it('has macOS hand addresses and files to a bundle that starts the program', async () => {
  const folder = join(homedir(), 'Library/Application Support/test-program');
  const programs = mkdtempSync(join(homedir(), 'programs-'));
  const screen = await startMacScreen(programs);
  onTestFinished(() => {
    screen.close();
    vi.unstubAllEnvs();
  });
  vi.stubEnv('PATH', `${programs}${delimiter}${process.env['PATH']}`);
  vi.stubEnv('MAC_HANDLER_OF_hvkeyward', `${folder}/hvkeyward.app`);
  const registered: string[] = [];
  const run = async (program: string, args: string[]) => {
    if (program === 'osascript') return runNow(program, args);
    registered.push(args.at(-1)!);
    return '';
  };
  const command = [process.execPath, "/it's here/main.js"];
  const entries = new SystemEntries({ name, command, system: 'darwin', run });
  expect(await entries.registerUriScheme('hvkeyward')).toBe(true);
  expect(await entries.registerUriScheme('other')).toBe(false);
  await entries.registerFileType('smpb');
  const bundles = ['hvkeyward', 'other', 'test-program-smpb'].map((kind) => join(folder, `${kind}.app`));
  expect(registered).toEqual(bundles);
  const read = (bundle: string, file: string) => readFileSync(join(bundle, 'Contents', file), 'utf8');
  expect(read(bundles[0]!, 'Info.plist')).toContain(
    '<key>CFBundleURLSchemes</key><array><string>hvkeyward</string></array>',
  );
  expect(read(bundles[2]!, 'Info.plist')).toContain(
    '<key>CFBundleTypeExtensions</key><array><string>smpb</string></array>',
  );
});

it('reports a scheme that the system did not take', async () => {
  const run = async () => {
    throw new Error('refused');
  };
  const entries = new SystemEntries({ name, command: ['/bin/program'], system: 'linux', run });
  expect(await entries.registerUriScheme('hvkeyward')).toBe(false);
});

it('starts the program at login, with its variables and whatever its path holds', async () => {
  const options = {
    name,
    command: ['/opt/50% "off"/node', '/opt/main.js'],
    environment: { NODE_ENV: 'development' },
  };
  await new SystemEntries({ ...options, system: 'linux' }).openAtLogin();
  const entry = readFileSync(join(homedir(), '.config/autostart/test-program.desktop'), 'utf8');
  expect(entry).toContain('\nExec=env NODE_ENV=development "/opt/50%% \\\\"off\\\\"/node" /opt/main.js\n');
  await new SystemEntries({ ...options, system: 'darwin' }).openAtLogin();
  const agent = readFileSync(join(homedir(), 'Library/LaunchAgents/test-program.plist'), 'utf8');
  expect(agent).toContain('<string>/opt/50% &quot;off&quot;/node</string><string>/opt/main.js</string>');
  expect(agent).toContain('<key>NODE_ENV</key><string>development</string>');
});
