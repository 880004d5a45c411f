import { mkdtempSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { appPaths } from '../../../platform/host';
import { QRE_HOME } from '../context-utils';
import { Logger } from '../logger';
import { createQREConfig, writeLibraryFiles } from './library-files';

const log = Logger.getLogger('test');
let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'keyward-libraries-'));
  vi.stubEnv('NODE_ENV', 'development');
});
afterEach(() => vi.unstubAllEnvs());

const read = (name: string) => readFileSync(join(folder, name), 'utf8');
const macLibrary = join(appPaths.application, 'libs/mac/hvswkeystore.dylib');

it.each([
  { platform: 'mac', files: ['hvltoken.conf', 'hvswkeystore.conf', 'pvpkcs11.conf'] },
  { platform: 'win', files: ['hvlprovider.conf', 'hvswkeystore.conf', 'pvpkcs11.conf'] },
  { platform: 'lin', files: ['hvswkeystore.conf', 'pvpkcs11.conf'] },
])('writes $files on $platform', ({ platform, files }) => {
  vi.stubEnv('HKW_PLATFORM', platform);
  writeLibraryFiles(folder, log);
  expect(readdirSync(folder)).toEqual(files);
  const logs = platform === 'win' ? '~\\.halvern-keyward\\logs' : '~/.halvern-keyward/logs';
  expect(read('pvpkcs11.conf')).toBe(
    `# Halvern PVPKCS11 Configuration file\nlog.level = INFO\nlog.directory = ${logs}\n` +
      'log.filename = pvpkcs11.log\nlog.rotate = 7\n',
  );
});

describe('on macOS', () => {
  beforeEach(() => vi.stubEnv('HKW_PLATFORM', 'mac'));

  it('tells the token extension where the library lies', () => {
    writeLibraryFiles(folder, log);
    expect(read('hvltoken.conf')).toBe(
      `logLevel=INFO\nlogTypes=FILE\nlogStore=~/.halvern-keyward/logs\nlogRotate=7\np11File=${macLibrary}\n`,
    );
  });

  it('leaves edited files as they are, but for the path of a moved library', () => {
    writeFileSync(join(folder, 'hvswkeystore.conf'), 'log.level = DEBUG\r\n');
    writeFileSync(join(folder, 'hvltoken.conf'), 'own=1\r\np11File=/old\r\nlogLevel=DEBUG');
    writeLibraryFiles(folder, log);
    expect(read('hvswkeystore.conf')).toBe('log.level = DEBUG\r\n');
    expect(read('hvltoken.conf')).toBe(`own=1\np11File=${macLibrary}\nlogLevel=DEBUG`);
  });

  it('writes nothing that is right already, so that a full disk keeps nobody out', () => {
    writeLibraryFiles(folder, log);
    const inode = () => statSync(join(folder, 'hvltoken.conf')).ino;
    const before = inode();
    writeLibraryFiles(folder, log);
    expect(inode()).toBe(before);
  });

  it('keeps the settings of the document-signing agent when it refreshes its path', async () => {
    const file = join(QRE_HOME, 'config/qre-pkcs11.json');
    const path = join(appPaths.application, 'libs/mac/qre-pkcs11');
    expect(await createQREConfig()).toEqual({ success: true, error: '' });
    expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({
      QRE_LOG_LEVEL: 'INFO',
      QRE_P11_BASE_PATH: path,
    });

    writeFileSync(file, '{"QRE_LOG_LEVEL": "DEBUG", "QRE_P11_BASE_PATH": "/old", "own": 1}');
    await createQREConfig();
    expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({
      QRE_LOG_LEVEL: 'DEBUG',
      QRE_P11_BASE_PATH: path,
      own: 1,
    });

    writeFileSync(file, '{"QRE_LOG_LEVEL"');
    expect(await createQREConfig()).toEqual({ success: false, error: expect.stringMatching(/JSON/) });
    expect(readFileSync(file, 'utf8')).toBe('{"QRE_LOG_LEVEL"');
  });
});
