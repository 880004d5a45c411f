import { mkdtempSync, readFileSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { startMacScreen } from '../../testbed/mac-screen';
import { run as runNow } from './run';
import { SystemEntries } from './system-entries';

const name = 'Test Program';

it('has Windows open its addresses and files, each as one argument', async () => {
  const values = new Map<string, string>();
  const registry = {
    read: (key: string, name: string) => values.get(`${key}|${name}`),
    write: (key: string, name: string, text: string) => void values.set(`${key}|${name}`, text),
  };
  const command = ['C:\\Program Files\\node.exe', 'C:\\main.js'];
  const entries = new SystemEntries({ name, command, system: 'win32', registry });
  expect(await entries.registerUriScheme('hvkeyward')).toBe(true);
  await entries.registerFileType('smpb');
  const open = '"C:\\Program Files\\node.exe" "C:\\main.js" "%1"';
  const classes = 'HKCU\\Software\\Classes\\';
  expect(Object.fromEntries(values)).toEqual({
    [`${classes}hvkeyward|`]: 'URL:hvkeyward',
    [`${classes}hvkeyward|URL Protocol`]: '',
    [`${classes}hvkeyward\\shell\\open\\command|`]: open,
    [`${classes}test-program-smpb\\shell\\open\\command|`]: open,
    [`${classes}.smpb|`]: 'test-program-smpb',
  });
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

it('starts the program at login, with its variables and whatever its path holds, and writes that once', async () => {
  const options = {
    name,
    command: ['/opt/50% "off"/node', '/opt/main.js'],
    environment: { NODE_ENV: 'development' },
  };
  await new SystemEntries({ ...options, system: 'linux' }).openAtLogin();
  const entry = readFileSync(join(homedir(), '.config/autostart/test-program.desktop'), 'utf8');
  expect(entry).toContain('\nExec=env NODE_ENV=development "/opt/50%% \\\\"off\\\\"/node" /opt/main.js\n');
  await new SystemEntries({ ...options, system: 'darwin' }).openAtLogin();
  const file = join(homedir(), 'Library/LaunchAgents/test-program.plist');
  const { ino, mtimeMs } = statSync(file);
  await new SystemEntries({ ...options, system: 'darwin' }).openAtLogin();
  expect(statSync(file)).toMatchObject({ ino, mtimeMs });
  const agent = readFileSync(file, 'utf8');
  expect(agent).toContain('<string>/opt/50% &quot;off&quot;/node</string><string>/opt/main.js</string>');
  expect(agent).toContain('<key>NODE_ENV</key><string>development</string>');
  // Else the system holds back what runs in the background.
  expect(agent).toContain('<key>ProcessType</key><string>Interactive</string>');
});
