import { execFileSync } from 'node:child_process';
import { expect, it } from 'vitest';
import {
  chooseSystemProxy,
  parseEnvironment,
  parseMacSettings,
  readWindowsSettings,
  type SystemProxy,
} from './system-proxy';

/** The registry of Windows, by key below "Internet Settings" of the user or the computer. */
const registry =
  (keys: Record<string, Record<string, string> | undefined>): Parameters<typeof readWindowsSettings>[0] =>
  (key, name) =>
    keys[key.replace(/Software\\|Microsoft.*Internet Settings/g, '')]?.[name];

const WINDOWS = {
  ProxyEnable: '1',
  ProxyServer: 'http=web.example:8080;https=safe.example:8443',
  ProxyOverride: '*.corp.example;10.*;<local>',
  AutoConfigURL: 'http://pac.example/proxy.pac',
};

const MAC = `<dictionary> {
  ExceptionsList : <array> {
    0 : *.corp.example
    1 : 10/8
  }
  ExcludeSimpleHostnames : 1
  FTPPassive : 1
  HTTPEnable : 1
  HTTPPort : 8080
  HTTPProxy : web.example
  HTTPSEnable : 1
  HTTPSPort : 8443
  HTTPSProxy : safe.example
  ProxyAutoConfigEnable : 0
  ProxyAutoConfigURLString : http://pac.example/proxy.pac
}
`;

/**
 * One name is in capitals because parseEnvironment tries both spellings. It turns "corp.example"
 * into that name and "*.corp.example".
 */
const LINUX = {
  http_proxy: 'http://web.example:8080',
  HTTPS_PROXY: 'safe.example:8443',
  no_proxy: 'corp.example, 10.0.0.0/8,intranet',
};

/**
 * Windows has to stay first: a test below takes systems[0].
 */
const systems: { name: string; settings: SystemProxy }[] = [
  { name: 'Windows', settings: readWindowsSettings(registry({ 'HKCU\\': WINDOWS })) },
  { name: 'macOS', settings: parseMacSettings(MAC) },
  { name: 'Linux', settings: parseEnvironment(LINUX) },
];

it.each(systems)('sends addresses where $name says', ({ settings }) => {
  const choose = (url: string) => {
    const route = chooseSystemProxy(settings, new URL(url));
    return typeof route === 'object' ? route.host : route;
  };
  expect(choose('http://shop.example/')).toBe('web.example');
  expect(choose('https://shop.example/')).toBe('safe.example');
  // Without a dot before "corp" the exception must not match.
  expect(choose('http://notcorp.example/')).toBe('web.example');
  // No list names the last three; chooseSystemProxy adds rules for this computer itself. The
  // brackets of [::1] must come off before its rule can match.
  for (const host of ['a.corp.example', '10.1.2.3', 'intranet', 'localhost', '127.0.0.1', '[::1]']) {
    expect(choose(`https://${host}/`), host).toBe('direct');
  }
});

it('takes the address of a script only while it is switched on', () => {
  expect(systems[0]!.settings.pacUrl).toBe('http://pac.example/proxy.pac');
  expect(parseMacSettings(MAC).pacUrl).toBeUndefined();
  expect(parseMacSettings(MAC.replace('ConfigEnable : 0', 'ConfigEnable : 1')).pacUrl).toBe(
    'http://pac.example/proxy.pac',
  );
});

const all = { ProxyEnable: '1', ProxyServer: 'all.example:3128' };
/**
 * The ninth byte is 09, and 9 & 8 is not 0, so the proxy counts as announced.
 */
const detects = { DefaultConnectionSettings: '46000000030000000900000000000000' };

// A case without `host` expects undefined, not "direct". Where HKLM and HKCU both have settings,
// the one to be ignored holds WINDOWS, so reading the wrong one would give safe.example.
it.each([
  { name: 'one server for everything', keys: { 'HKCU\\': all }, host: 'all.example' },
  { name: 'a proxy that is switched off', keys: { 'HKCU\\': { ...all, ProxyEnable: '0' } } },
  { name: 'no settings', keys: {} },
  {
    name: 'a proxy that the network announces',
    keys: { 'HKCU\\\\Connections': detects },
    isAnnounced: true,
  },
  {
    name: 'the proxy of a policy for the whole computer',
    keys: {
      'HKLM\\Policies\\': { ProxySettingsPerUser: '0' },
      'HKLM\\': all,
      'HKCU\\': WINDOWS,
      'HKCU\\\\Connections': detects,
    },
    host: 'all.example',
  },
  {
    name: 'the own proxy of each user',
    keys: { 'HKLM\\Policies\\': { ProxySettingsPerUser: '1' }, 'HKLM\\': WINDOWS, 'HKCU\\': all },
    host: 'all.example',
  },
])('reads $name from Windows', ({ keys, host, isAnnounced = false }) => {
  const settings = readWindowsSettings(registry(keys));
  const route = chooseSystemProxy(settings, new URL('https://shop.example/'));
  expect(route).toEqual(host && expect.objectContaining({ host }));
  expect(settings.isAnnounced).toBe(isAnnounced);
});

it('reads what the macOS tool of a development run says of this machine', () => {
  // This environment replaces the test's own, so proxy variables set on the machine can't change
  // the result.
  const output = execFileSync('testbed/mac-tools/scutil', ['--proxy'], {
    encoding: 'utf8',
    env: { PATH: process.env.PATH, http_proxy: LINUX.http_proxy, no_proxy: '.corp.example' },
  });
  expect(parseMacSettings(output)).toEqual({
    isAnnounced: false,
    pacUrl: undefined,
    http: { scheme: 'http', host: 'web.example', port: 8080 },
    https: undefined,
    bypass: ['*.corp.example'],
  });
});
