import { execFileSync } from 'node:child_process';
import { expect, it } from 'vitest';
import {
  chooseSystemProxy,
  parseEnvironment,
  parseMacSettings,
  parseWindowsSettings,
  type SystemProxy,
} from './system-proxy';

const WINDOWS = `
HKEY_CURRENT_USER\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings
    User Agent    REG_SZ    Mozilla/4.0
    ProxyEnable    REG_DWORD    0x1
    ProxyServer    REG_SZ    http=web.example:8080;https=safe.example:8443
    ProxyOverride    REG_SZ    *.corp.example;10.*;<local>
    AutoConfigURL    REG_SZ    http://pac.example/proxy.pac

HKEY_CURRENT_USER\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings\\Zones
`.replaceAll('\n', '\r\n');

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

const LINUX = {
  http_proxy: 'http://web.example:8080',
  HTTPS_PROXY: 'safe.example:8443',
  no_proxy: 'corp.example, 10.0.0.0/8,intranet',
};

const systems: { name: string; settings: SystemProxy }[] = [
  { name: 'Windows', settings: parseWindowsSettings(WINDOWS) },
  { name: 'macOS', settings: parseMacSettings(MAC) },
  { name: 'Linux', settings: parseEnvironment(LINUX) },
];

it.each(systems)('sends addresses where $name says', ({ settings }) => {
  const choose = (url: string) => chooseSystemProxy(settings, new URL(url))?.host;
  expect(choose('http://shop.example/')).toBe('web.example');
  expect(choose('https://shop.example/')).toBe('safe.example');
  expect(choose('http://notcorp.example/')).toBe('web.example');
  for (const host of ['a.corp.example', '10.1.2.3', 'intranet', 'localhost', '127.0.0.1', '[::1]']) {
    expect(choose(`https://${host}/`), host).toBeUndefined();
  }
});

it('takes the address of a script only while it is switched on', () => {
  expect(parseWindowsSettings(WINDOWS).pacUrl).toBe('http://pac.example/proxy.pac');
  expect(parseMacSettings(MAC).pacUrl).toBeUndefined();
  expect(parseMacSettings(MAC.replace('ConfigEnable : 0', 'ConfigEnable : 1')).pacUrl).toBe(
    'http://pac.example/proxy.pac',
  );
});

it.each([
  {
    name: 'one server for everything',
    text: '    ProxyEnable    REG_DWORD    0x1\n    ProxyServer    REG_SZ    all.example:3128',
    host: 'all.example',
  },
  {
    name: 'a proxy that is switched off',
    text: '    ProxyEnable    REG_DWORD    0x0\n    ProxyServer    REG_SZ    all.example:3128',
    host: undefined,
  },
  { name: 'no settings', text: '', host: undefined },
])('reads $name from Windows', ({ text, host }) => {
  expect(chooseSystemProxy(parseWindowsSettings(text), new URL('https://shop.example/'))?.host).toBe(host);
});

it('reads what the macOS tool of a development run says of this machine', () => {
  const output = execFileSync('testbed/mac-tools/scutil', ['--proxy'], {
    encoding: 'utf8',
    env: { PATH: process.env.PATH, http_proxy: LINUX.http_proxy, no_proxy: '.corp.example' },
  });
  expect(parseMacSettings(output)).toEqual({
    pacUrl: undefined,
    http: { scheme: 'http', host: 'web.example', port: 8080 },
    https: undefined,
    bypass: ['*.corp.example'],
  });
});
