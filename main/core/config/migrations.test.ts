import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import type { Configuration, KeyStoreSetting } from '../../../common/configuration';
import { appVersion } from '../../../platform/host';
import { LOG_DIR } from '../context-utils';
import { Logger } from '../logger';
import expected from './default-config.expected.json';
import { ConfigMigrations } from './migrations';
import { findConfigFault } from './settings-faults';
import { SettingsStore } from './settings-store';

const defaultConfig = structuredClone(expected);
defaultConfig.logger.dailyRotate.dirname = LOG_DIR;

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'keyward-migrations-'));
  vi.spyOn(console, 'log').mockReturnValue();
  vi.stubEnv('LANGUAGE', 'fr_CA');
});

/** Starts the given version of the program and gives what the file then holds. */
function startVersion(programVersion: string): Configuration {
  const store = new SettingsStore<Configuration>(folder, 'config', () => Logger.getLogger('test'), {
    steps: ConfigMigrations,
    programVersion,
    findFault: findConfigFault,
    beforeEach: () => undefined,
  });
  store.close();
  const { __internal__, ...config } = JSON.parse(readFileSync(join(folder, 'config.json'), 'utf8'));
  return config;
}

function editFile(edit: (config: Configuration) => void): void {
  const file = join(folder, 'config.json');
  const config = JSON.parse(readFileSync(file, 'utf8'));
  edit(config);
  writeFileSync(file, JSON.stringify(config));
}

it('builds the default configuration in an empty folder', () => {
  expect(startVersion(appVersion())).toEqual(defaultConfig);
});

it.each(Object.keys(ConfigMigrations))('brings the settings of version %s to the same', (version) => {
  startVersion(version);
  expect(startVersion(appVersion())).toEqual(defaultConfig);
});

it('overwrites a file without a migration version with the defaults once', () => {
  writeFileSync(join(folder, 'config.json'), JSON.stringify({ setting: { locale: 'ja' }, own: 1 }));
  expect(startVersion(appVersion())).toEqual({ ...defaultConfig, own: 1 });
  editFile((config) => {
    config.setting.locale = 'ja';
  });
  expect(startVersion(appVersion()).setting.locale).toBe('ja');
});

it('runs no step again after an older program has used the file', () => {
  startVersion(appVersion());
  editFile((config) => {
    config.setting.locale = 'ja';
  });
  startVersion('1.2.0');
  expect(startVersion(appVersion()).setting.locale).toBe('ja');
});

describe('on the way from an older version', () => {
  const ids = (config: Configuration) => config.keystores.map(({ id }) => id);
  const twin = { id: 'TWIN', name: 'YubiKey' } as KeyStoreSetting;

  it('drops key stores of the same name only in the step that does so', () => {
    startVersion('1.1.5');
    editFile((config) => config.keystores.push(twin));
    expect(ids(startVersion('1.2.0'))).not.toContain('TWIN');
    editFile((config) => config.keystores.push(twin));
    expect(ids(startVersion(appVersion()))).toContain('TWIN');
  });

  it('keeps a desktop signer that is there already', () => {
    startVersion('1.3.0');
    editFile((config) => config.keystores.push({ id: 'PWK', name: 'mine' } as KeyStoreSetting));
    const config = startVersion(appVersion());
    expect(config.keystores.filter(({ id }) => id === 'PWK')).toEqual([{ id: 'PWK', name: 'mine' }]);
    expect(config.application.mode).toBe('DEFAULT');
  });

  it('keeps the steps before one that fails, and goes on from there once the file is mended', () => {
    startVersion('1.2.4');
    const { keystores } = defaultConfig;
    editFile((config) => {
      config.keystores = {} as never;
    });
    const message = 'Detected illegal config manipulation, keystores object is not an array';
    expect(() => startVersion(appVersion())).toThrow(message);
    editFile((config) => {
      expect(config.setting.hvTlsClient.timeoutSec).toBe(30);
      config.setting.hvTlsClient.timeoutSec = 60;
      config.keystores = keystores as unknown as KeyStoreSetting[];
    });
    expect(startVersion(appVersion()).setting.hvTlsClient.timeoutSec).toBe(60);
  });
});
