import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { Configuration, KeyStoreSetting, ProxySettings } from '../../../common/configuration';
import { appPaths } from '../../../platform/host';
import { getDefaultLangCode } from '../context-utils';
import { StartupError } from '../errors';
import { Logger } from '../logger';
import { ConfigManager } from './config-manager';

let folder: string;
let managers: ConfigManager[] = [];

beforeEach(() => {
  folder = join(mkdtempSync(join(tmpdir(), 'keyward-config-')), 'home');
  for (const level of ['log', 'error', 'warn', 'info', 'debug'] as const) {
    vi.spyOn(console, level).mockReturnValue();
  }
  vi.stubEnv('USER', 'ann');
});

afterEach(() => {
  for (const manager of managers) manager.close();
  managers = [];
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
});

function open(overlay?: object): ConfigManager {
  if (overlay) {
    if (!existsSync(folder)) open().close();
    write('extra-conf', JSON.stringify(overlay));
  }
  const manager = ConfigManager.getInstanceInternal(folder);
  managers.push(manager);
  return manager;
}

function write(name: string, text: string): void {
  writeFileSync(join(folder, `${name}.json`), text);
}

const fileText = (name = 'config') => readFileSync(join(folder, `${name}.json`), 'utf8');
const stored = (): Configuration => JSON.parse(fileText());

const custom = (change: Partial<ProxySettings['customProxy']> = {}, source = 'config') =>
  ({
    type: 'custom',
    authInfo: { type: 'basic', userName: 'u', password: 'secret' },
    customProxy: { type: 'http', server: 'proxy.local', port: '8080', pacFileURL: 'http://x/y', ...change },
    source,
  }) as ProxySettings;

describe('the files', () => {
  it('come into being in a folder for the owner alone, without an overlay', () => {
    const config = open().getConfig();
    expect(statSync(folder).mode & 0o777).toBe(0o700);
    expect(existsSync(join(folder, 'extra-conf.json'))).toBe(false);
    expect(config.signIn).toBeUndefined();
    expect(config.keystores.every(({ source }) => source === 'config')).toBe(true);
    expect(stored().setting.autoUpdateSource).toBeUndefined();
  });

  const overlay = '{"signIn": [{"hostUrl": "https://a.example", "name": "Zürich"}]}';
  it.each([
    { name: 'UTF-8 with a mark', content: Buffer.from(`\uFEFF${overlay}`) },
    { name: 'UTF-16 with a mark', content: Buffer.from(`\uFEFF${overlay}`, 'utf16le') },
    { name: 'UTF-16 without one', content: Buffer.from(overlay, 'utf16le') },
    { name: 'UTF-16 the other way round', content: Buffer.from(`\uFEFF${overlay}`, 'utf16le').swap16() },
  ])('count at the start as Windows writes them, in $name', ({ content }) => {
    open().close();
    writeFileSync(join(folder, 'extra-conf.json'), content);
    expect(open().getConfig().signIn).toMatchObject([{ hostUrl: 'https://a.example', name: 'Zürich' }]);
  });

  it('are read anew after an edit by hand, but for a half-written one', async () => {
    const manager = open();
    const listener = vi.fn();
    manager.onChange(listener);
    const edited = fileText().replace('"diagnosis": false', '"diagnosis": true');

    write('config', edited.slice(0, 200));
    write('extra-conf', '{"signIn": [');
    await new Promise((resolve) => setTimeout(resolve, 300));
    expect(manager.getConfig().setting.diagnosis).toBe(false);
    expect(listener).not.toHaveBeenCalled();

    write('config', edited);
    await vi.waitFor(() => expect(listener).toHaveBeenCalledTimes(1), 10_000);
    write('extra-conf', '\uFEFF{"signIn": [{"hostUrl": "https://a.example"}]}');
    await vi.waitFor(() => expect(listener).toHaveBeenCalledTimes(2), 10_000);
    const [newConfig, oldConfig] = listener.mock.calls[1]!;
    expect(newConfig.signIn).toEqual([{ hostUrl: 'https://a.example', source: 'extra-conf' }]);
    expect(oldConfig).toMatchObject({ setting: { diagnosis: true } });
    expect(oldConfig.signIn).toBeUndefined();

    rmSync(join(folder, 'extra-conf.json'));
    await vi.waitFor(() => expect(manager.getConfig().signIn).toBeUndefined(), 10_000);
  });

  it.each([
    { file: 'config', content: { keystores: [null] }, place: '"keystores[0]"' },
    { file: 'config', content: { setting: 7 }, place: '"setting"' },
    { file: 'config', content: { setting: { locale: 7 } }, place: '"setting.locale"' },
    {
      file: 'config',
      content: { setting: { proxySettings: { type: 'custom' } } },
      place: '"setting.proxySettings.customProxy.server"',
    },
    {
      file: 'extra-conf',
      content: { setting: { proxySettings: { type: 'custom', customProxy: { type: 'http', server: 'p' } } } },
      place: '"setting.proxySettings.customProxy.port"',
    },
    {
      file: 'extra-conf',
      content: { setting: { proxySettings: { type: 'system', authInfo: 'none' } } },
      place: '"setting.proxySettings.authInfo"',
    },
  ])('keep their last content when $file.json holds $content', async ({ file, content, place }) => {
    const manager = open();
    const before = manager.getConfig();
    const warn = vi.fn();
    vi.spyOn(Logger, 'getLogger').mockReturnValue({ ...console, warn } as never);
    write(file, JSON.stringify(content));
    await vi.waitFor(() => expect(warn).toHaveBeenCalled(), 10_000);
    expect(warn.mock.calls.join()).toContain(`${file}.json can't be used: ${place}`);
    expect(manager.getConfig()).toEqual(before);
  });

  it('keep an edit by hand that a change of the program follows at once', () => {
    const manager = open();
    write('config', fileText().replace('"diagnosis": false', '"diagnosis": true'));
    manager.update({ setting: { locale: 'ja' } });
    expect(stored().setting).toMatchObject({ diagnosis: true, locale: 'ja' });
  });

  it('keep an edit by hand with a slip in it beside the file that the program writes over it', () => {
    const manager = open();
    const slip = fileText().replace('"diagnosis": false,', '"diagnosis": true');
    write('config', slip);
    manager.update({ setting: { locale: 'ja' } });
    expect(stored().setting).toMatchObject({ diagnosis: false, locale: 'ja' });
    expect(readFileSync(join(folder, 'config.json.unread'), 'utf8')).toBe(slip);
  });

  it("become this version's when the file of an older one is put back while the program runs", async () => {
    const manager = open();
    const { application: _, ...older } = { ...stored(), __internal__: { migrations: { version: '1.3.0' } } };
    write('config', JSON.stringify({ ...older, setting: { ...older.setting, locale: 'ja' } }));
    await vi.waitFor(() => expect(manager.getConfig().setting.locale).toBe('ja'), 10_000);
    expect(manager.getConfig().application).toEqual({ mode: 'DEFAULT' });
    expect(fileText()).toContain('"version": "1.3.1"');
  });

  it.each([
    { name: 'no proxy record', written: null, type: 'system' },
    { name: 'one without a type', written: { type: null }, type: 'system' },
    { name: 'a short one', written: { type: 'system' }, type: 'system' },
    {
      name: 'a short one of a custom proxy',
      written: { type: 'custom', customProxy: { type: 'pac', pacFileURL: 'http://wpad/x' } },
      type: 'custom',
    },
  ])('give every member of the proxy settings with $name in them', ({ written, type }) => {
    open().close();
    const content = stored();
    write('config', JSON.stringify({ ...content, setting: { ...content.setting, proxySettings: written } }));
    expect(open().getProxySettings()).toMatchObject({
      type,
      authInfo: { type: 'none', userName: '' },
      customProxy: { server: '' },
      source: 'config',
    });
  });

  it('may name the port of the proxy as a number, and nothing for what it does not need', () => {
    const customProxy = { type: 'http', server: 'proxy.local', port: 8080, pacFileURL: null };
    const manager = open({ setting: { proxySettings: { type: 'custom', customProxy, authInfo: null } } });
    expect(manager.getProxySettings()).toMatchObject({
      customProxy: { port: '8080', pacFileURL: '' },
      authInfo: { type: 'none', userName: '' },
    });
  });

  it('name the usual log file where somebody has written null for its place', () => {
    const { logger } = open().getConfig();
    const dailyRotate = { ...logger.dailyRotate, dirname: null, filename: null, datePattern: null };
    write('config', JSON.stringify({ ...stored(), logger: { ...logger, dailyRotate } }));
    expect(open().getConfig().logger).toEqual(logger);
  });

  it('serve although sections are missing in them, and store a change', () => {
    const { keystores, jobs } = open().getConfig();
    const { keystores: _, services: _services, ...content } = stored();
    const { job: _job, hvTlsClient: _client, locale: _locale, ...setting } = content.setting;
    write('config', JSON.stringify({ ...content, logger: null, caches: null, jobs: null, setting }));
    const manager = open();
    const config = manager.getConfig();
    expect(config).toMatchObject({
      logger: { format: { level: 'info' } },
      keystores,
      jobs,
      setting: { job: {}, hvTlsClient: {}, locale: getDefaultLangCode() },
    });
    expect(manager.getServiceConfig('JobMgmtService').enable).toBe(true);
    expect(manager.getCacheTtlSec('postscripts')).toBeUndefined();
    const added = { id: 'NEW', enable: true } as KeyStoreSetting;
    manager.update({ keystores: [added] });
    expect(stored().keystores).toEqual([added]);
    write('config', '{}');
    open().update({ setting: { locale: 'ja' } });
    expect(stored().setting.locale).toBe('ja');
  });

  it.each(['config', 'extra-conf'])('count as new when a crash has left %s.json empty', (name) => {
    const before = open({}).getConfig();
    for (const nothing of ['', '\0\0\0']) {
      write(name, nothing);
      expect(open().getConfig()).toEqual(before);
    }
  });

  it('stop the start when the overlay is damaged, without showing what stands there', () => {
    open();
    write('extra-conf', '{"password": S3cret}');
    expect(() => open()).toThrow(StartupError);
    expect(() => open()).toThrow(/^Failed to load extra-conf.json with error: ".+ Unexpected token 'S'"$/);
  });
});

describe('the overlay', () => {
  it.each([
    {
      name: 'updates blocked and wanted at once',
      setting: { blockUpdate: true, autoUpdate: true },
      expected: { autoUpdate: false, autoUpdateSource: 'extra-conf', blockUpdate: true },
    },
    {
      name: 'updates not blocked',
      setting: { blockUpdate: false },
      expected: { autoUpdate: false, autoUpdateSource: 'config', blockUpdate: false },
    },
    {
      name: 'automatic updates switched off',
      setting: { autoUpdate: false },
      expected: { autoUpdate: false, autoUpdateSource: 'extra-conf' },
    },
    {
      name: 'a short proxy record',
      setting: { proxySettings: { type: 'system' } },
      expected: { proxySettings: { type: 'system', authInfo: { type: 'none' }, source: 'extra-conf' } },
    },
    { name: 'an empty TLS client record', setting: { hvTlsClient: {} }, expected: { hvTlsClient: {} } },
    {
      name: 'a time limit',
      setting: { hvTlsClient: { timeoutSec: 5 } },
      expected: { hvTlsClient: { timeoutSec: 5, source: 'extra-conf' } },
    },
  ])('with $name wins over the stored settings', ({ setting, expected }) => {
    const merged = open({ setting }).getConfig().setting;
    expect(merged).toMatchObject(expected);
    if ('hvTlsClient' in expected) expect(merged.hvTlsClient).toEqual(expected.hvTlsClient);
  });

  it('changes known key stores member by member and appends unknown ones', () => {
    const { keystores } = open({
      keystores: [
        { id: 'HVSWKS', loginSessionValidity: 60, enable: null },
        { id: 'ANV', enable: true, loginSessionValidity: null },
        { id: 'NEW', name: 'New' },
      ],
    }).getConfig();
    const find = (id: string) => keystores.find((entry) => entry.id === id);
    expect(find('HVSWKS')).toMatchObject({ loginSessionValidity: 60, source: 'config', enable: true });
    expect(find('ANV')).toMatchObject({ enable: true, loginSessionValidity: 0, source: 'extra-conf' });
    expect(keystores.at(-1)).toEqual({ id: 'NEW', name: 'New', source: 'extra-conf' });
  });

  it('sets or clears the one value of a service that it may', () => {
    const manager = open({
      services: [
        { name: 'PostScriptService', enable: false, setting: { msTimeout: 5 } },
        { name: 'CertMgmtService', setting: {} },
        { name: 'APIService', setting: { port: 1 } },
      ],
    });
    expect(manager.getServiceConfig('PostScriptService')).toMatchObject({
      enable: true,
      setting: { msTimeout: 5 },
    });
    expect(manager.getServiceConfig('CertMgmtService').setting).not.toHaveProperty(
      'notifyAfterEnrollRenewRetryCount',
    );
    expect(manager.getServiceConfig('APIService').setting.port).toBe(8900);
  });
});

describe('update', () => {
  it('stores a proxy password encrypted and gives it back in plain text only when asked', () => {
    const manager = open();
    manager.update({ setting: { proxySettings: custom() } });
    const file = stored().setting.proxySettings;
    expect(fileText()).not.toContain('secret');
    expect(file).not.toHaveProperty('source');
    expect(file.customProxy.pacFileURL).toBe('');
    expect(manager.getConfig().setting.proxySettings.authInfo.password).toBe(file.authInfo.password);
    expect(manager.getPartial().setting.proxySettings.authInfo.password).toBe('secret');
  });

  it('leaves alone what is absent or unchanged, and tells nobody', () => {
    const manager = open();
    manager.update({ setting: { proxySettings: custom() } });
    const before = fileText();
    const listener = vi.fn();
    manager.onChange(listener);
    manager.update({});
    manager.update({ setting: {} });
    manager.update(manager.getPartial());
    expect(fileText()).toBe(before);
    expect(listener).not.toHaveBeenCalled();
  });

  it.each([
    { change: { port: '0' }, error: 'Invalid server port' },
    { change: { port: '65536' }, error: 'Invalid server port' },
    { change: { port: '80a' }, error: 'Invalid server port' },
    { change: { server: '-proxy' }, error: 'Invalid server' },
    { change: { type: 'pac', pacFileURL: 'wpad.dat' }, error: 'Invalid PAC file URL' },
  ] as const)('refuses a proxy with $change', ({ change, error }) => {
    const manager = open();
    const before = fileText();
    expect(() => manager.update({ setting: { proxySettings: custom(change) } })).toThrow(error);
    expect(fileText()).toBe(before);
  });

  it('empties the fields that the chosen kind of proxy and log-in does not use', () => {
    const manager = open();
    const proxySettings = custom({ type: 'pac' });
    proxySettings.authInfo.type = 'none';
    manager.update({ setting: { proxySettings } });
    expect(stored().setting.proxySettings).toEqual({
      type: 'custom',
      authInfo: { type: 'none', userName: '', password: '' },
      customProxy: { type: 'pac', server: '', port: '', pacFileURL: 'http://x/y' },
    });
  });

  it("refuses to change the administrator's proxy and updates, and keeps the parts before", () => {
    const manager = open({ setting: { autoUpdate: true, proxySettings: custom({}, '') } });
    expect(() =>
      manager.update({ setting: { diagnosis: true, proxySettings: custom({ port: '1' }) } }),
    ).toThrow('Cannot update setting.proxySettings as source is not config');
    expect(stored().setting).toMatchObject({ diagnosis: true, proxySettings: { type: 'system' } });
    expect(() => manager.update({ setting: { autoUpdate: false } })).toThrow(
      'update(): Cannot update autoUpdate as source is not config',
    );
  });

  it('applies a log level at once', () => {
    const setLogLevel = vi.spyOn(Logger, 'setLogLevel').mockReturnValue();
    open().update({ logger: { format: { level: 'debug' } } });
    expect(setLogLevel).toHaveBeenCalledExactlyOnceWith('debug');
    expect(stored().logger.format.level).toBe('debug');
  });

  it('tells every listener before it returns, whatever another one does', async () => {
    const manager = open();
    const seen: string[] = [];
    manager.onChange((next) => {
      if (next.setting.locale === 'ja') manager.update({ setting: { diagnosis: true } });
      throw new Error('first');
    });
    manager.onChange(() => Promise.reject(new Error('second')));
    manager.onChange((next, old) => {
      seen.push(`${old.setting.diagnosis}>${next.setting.diagnosis}`);
    });
    manager.update({ setting: { locale: 'ja' } });
    expect(seen).toEqual(['false>true', 'false>false']);
  });

  it('stores a list of key stores whole', () => {
    const manager = open();
    const { keystores } = manager.getConfig();
    const changed = keystores.map((entry) => (entry.id === 'ANV' ? { ...entry, enable: true } : entry));
    manager.update({ keystores: changed });
    expect(stored().keystores.find(({ id }: KeyStoreSetting) => id === 'ANV')?.enable).toBe(true);
  });
});

it("stores of the key stores what the user has changed, without the administrator's values", () => {
  const manager = open({
    keystores: [
      { id: 'HVSWKS', loginSessionValidity: 60 },
      { id: 'YUBIKEY', enable: true },
      { id: 'NEW', name: 'New' },
    ],
  });
  const before = stored().keystores;
  const { keystores } = manager.getConfig();
  manager.update({
    keystores: keystores.map((entry) => (entry.id === 'ANV' ? { ...entry, enable: true } : entry)),
  });
  const changed = before.map((entry) => (entry.id === 'ANV' ? { ...entry, enable: true } : entry));
  expect(stored().keystores).toEqual(changed);
});

it('keeps the settings open when the stored password belongs to another user', () => {
  const manager = open();
  manager.update({ setting: { proxySettings: custom() } });
  vi.stubEnv('USER', 'bob');
  expect(manager.getPartial().setting.proxySettings.authInfo).toEqual({
    type: 'basic',
    userName: 'u',
    password: '',
  });
});

it('on macOS closes its folder to others and binds the password to the computer', () => {
  vi.stubEnv('NODE_ENV', 'development');
  vi.stubEnv('HKW_PLATFORM', 'mac');
  vi.stubEnv('PATH', `${join(appPaths.application, 'testbed/mac-tools')}:${process.env.PATH}`);
  mkdirSync(folder, { mode: 0o755 });
  const manager = open();
  expect(statSync(folder).mode & 0o777).toBe(0o700);
  manager.update({ setting: { proxySettings: custom() } });
  expect(manager.getSystemUID()).toMatch(/^[0-9A-F]{8}(-[0-9A-F]{4}){3}-[0-9A-F]{12}$/);
  expect(manager.getProxySettings().authInfo.password).toBe('secret');
  vi.spyOn(manager, 'getSystemUID').mockReturnValue('another computer');
  expect(manager.getProxySettings().authInfo.password).toBe('');
});

describe('export', () => {
  it('gives another computer the proxy settings, with a new pass key each time', () => {
    const manager = open();
    manager.update({ setting: { proxySettings: custom() } });
    const exported = manager.export() as { setting: { proxySettings: ProxySettings } };
    expect(Object.keys(exported)).toEqual(['setting']);
    expect(exported.setting.proxySettings).not.toHaveProperty('source');
    const { passKey } = exported.setting.proxySettings.authInfo;
    expect(passKey).toMatch(/^[0-9a-f]{32}$/);
    expect(JSON.stringify(manager.export())).not.toContain(passKey);

    folder = join(folder, 'other');
    const other = open(exported);
    vi.spyOn(other, 'getSystemUID').mockReturnValue('another computer');
    expect(other.getProxySettings()).toMatchObject({
      customProxy: { server: 'proxy.local' },
      authInfo: { password: 'secret' },
      source: 'extra-conf',
    });
  });

  it("returns the administrator's own record unchanged", () => {
    const overlay = { other: 1, setting: { proxySettings: custom({}, 'x') } };
    expect(open(overlay).export()).toEqual(overlay);
  });
});

it('answers a local client without the marks of the settings', () => {
  const manager = open();
  manager.update({ setting: { proxySettings: custom() } });
  const answer = manager.getProxySettingsForApi('nonce', 'phrase');
  expect(answer).toEqual({
    type: 'custom',
    authInfo: { type: 'basic', userName: 'u', password: expect.stringMatching(/^[\w+/]{42,}=*$/) },
    customProxy: { type: 'http', server: 'proxy.local', port: '8080', pacFileURL: '' },
  });
  expect(manager.getProxySettingsForApi('other', 'phrase')).not.toEqual(answer);
});

describe('getServiceConfig', () => {
  it('gives a setting also to a service that the file gives none', () => {
    open().close();
    write('config', JSON.stringify({ ...stored(), services: [{ name: 'APIService', setting: null }] }));
    expect(open().getServiceConfig('APIService').setting).toEqual({ source: 'config' });
  });

  it('repairs the list when a known service is missing, and only then', () => {
    open().close();
    write('config', fileText().replace('"JobMgmtService"', '"Renamed"'));
    const manager = open();
    expect(() => manager.getServiceConfig('Unknown')).toThrow(
      "getServiceConfig():Service 'Unknown' not found in default template.",
    );
    expect(stored().services[11]!.name).toBe('Renamed');
    expect(manager.getServiceConfig('JobMgmtService')).toMatchObject({ index: 12, source: 'config' });
    expect(stored().services[11]!.name).toBe('JobMgmtService');
  });
});

it('knows how long each cache serves', () => {
  const manager = open();
  expect(manager.getCacheTtlSec('clientPolicy')).toBe(82_800);
  expect(manager.getCacheTtlSec('unknown')).toBeUndefined();
});
