import { readFileSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { SystemEntries } from './system-entries';

const name = 'Test Program';
const log = { warn: vi.fn() };
const opens = { scheme: 'hvkeyward', extension: 'smpb', startAddress: 'hvkeyward://dashboard' };

it('has Windows open its addresses and files, each as one argument', async () => {
  const values = new Map<string, string>();
  const registry = {
    read: (key: string, name: string) => values.get(`${key}|${name}`),
    write: (key: string, name: string, text: string) => void values.set(`${key}|${name}`, text),
  };
  const command = ['C:\\Program Files\\node.exe', 'C:\\main.js'];
  const entries = new SystemEntries({ name, command, system: 'win32', log, registry });
  expect(await entries.registerOpener(opens)).toBe(true);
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

it('reports a scheme that the system did not take', async () => {
  const run = async () => {
    throw new Error('refused');
  };
  const entries = new SystemEntries({ name, command: ['/bin/program'], system: 'linux', log, run });
  expect(await entries.registerOpener(opens)).toBe(false);
  expect(log.warn).toHaveBeenCalledWith(expect.stringContaining('refused'));
});

it('starts the program at login, with its variables and whatever its path holds, and writes that once', async () => {
  const options = {
    name,
    command: ['/opt/50% "off"/node', '/opt/main.js'],
    environment: { NODE_ENV: 'development' },
    log,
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
