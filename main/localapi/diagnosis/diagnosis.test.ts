import { execFileSync } from 'node:child_process';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeAll, describe, expect, it, vi } from 'vitest';
import type { CommandReply } from '../../../common/commands';
import type { Configuration } from '../../../common/configuration';
import { UserType } from '../../../common/enums';
import { appVersion } from '../../../platform/host';
import { withHeldFiles } from '../../../testbed/harness/held-files';
import { configure, keyStore } from '../../../testbed/harness/key-stores';
import { PIN, SO_PIN } from '../../../testbed/harness/tokens';
import { ConfigManager } from '../../core/config/config-manager';
import { DIAG_DIR, HKW_HOME, LOG_DIR, QRE_HOME } from '../../core/context-utils';
import { startLogging } from '../../core/logging/start-logging';
import { type CmdResponse, ShellExec } from '../../core/shell-exec';
import { AppContext } from '../../shell/app-context';
import { connectLocalApi } from '../../shell/connect-localapi';
import { connectTokens } from '../../shell/connect-tokens';
import { TokenManager } from '../../token/token-manager';
import { APIHandler } from '../api-handler';

vi.mock(import('../../../platform/cryptoki/load'), async (original) =>
  (await import('../../../testbed/harness/load-from-sources')).loadFromSources(original),
);
vi.mock(import('node:fs'), async (original) =>
  (await import('../../../testbed/harness/held-files')).holdable(original),
);
vi.mock(import('node:fs/promises'), async (original) =>
  (await import('../../../testbed/harness/held-files')).holdable(original),
);
vi.stubEnv('NODE_ENV', 'development');
vi.stubEnv('HKW_PLATFORM', 'mac');

const ARCHIVE_PASSWORD = 'archive-pass-4711';
const PROXY_PASSWORD = 'proxy-pass-4711';
const STORED_PIN = 'stored-pin-4711';
const SECRETS = [ARCHIVE_PASSWORD, PROXY_PASSWORD, STORED_PIN, PIN, SO_PIN, 'wrong-4711'];

const run = (command: string, parameter?: unknown) =>
  APIHandler.getInstance().handle(`/api/v1/${command}`, parameter);
const summary = async () =>
  ((await run('diagnostics/data')) as CommandReply<'diagnostics/data'>).diagnosisInfo;

/** Writes the archive and unpacks it with a program of other makers. */
async function unpack(issueDateTime?: string): Promise<{ folder: string; names: string[] }> {
  expect(await run('diagnostics/archive', { zippwd: ARCHIVE_PASSWORD, issueDateTime })).toMatchObject({
    success: true,
  });
  const [archive, ...others] = readdirSync(DIAG_DIR).filter((name) => name.endsWith('.zip'));
  expect([archive, others]).toEqual([
    expect.stringMatching(`^HKW-V${appVersion()}-Report-\\d{8}\\.zip$`),
    [],
  ]);
  const folder = join(DIAG_DIR, crypto.randomUUID());
  execFileSync('7z', ['x', `-p${ARCHIVE_PASSWORD}`, `-o${folder}`, join(DIAG_DIR, archive!)]);
  const entries = readdirSync(folder, { recursive: true, withFileTypes: true });
  const files = entries.filter((entry) => entry.isFile());
  return {
    folder,
    names: files.map((file) => join(file.parentPath, file.name).slice(folder.length + 1)).sort(),
  };
}

/** Answers commands by their beginnings. What has no answer fails. */
function playSystem(platform: string, answers: Record<string, string>): string[] {
  vi.stubEnv('HKW_PLATFORM', platform);
  const asked: string[] = [];
  vi.spyOn(ShellExec.getInstance(), 'runCmd').mockImplementation(
    async (cmd, options): Promise<CmdResponse> => {
      const line = [cmd, options?.args ?? []].flat(2).join(' ');
      asked.push(line);
      const known = Object.keys(answers).find((start) => line.startsWith(start));
      if (known === undefined) return { success: false, error: `${line}: refused`, stdout: '', code: 1 };
      return { success: true, error: '', stdout: answers[known]!, code: 0 };
    },
  );
  return asked;
}

afterEach(() => {
  vi.restoreAllMocks();
  vi.stubEnv('HKW_PLATFORM', 'mac');
});

beforeAll(async () => {
  AppContext.create();
  connectTokens();
  connectLocalApi();
  const settings = ConfigManager.getInstance().getConfig();
  startLogging({ ...settings.logger, format: { ...settings.logger.format, level: 'silly' } });
  configure(keyStore('HVSWKS', '', { type: 'SWToken', removable: false, pin: STORED_PIN }));
  const authInfo = { type: 'basic', userName: 'alice', password: PROXY_PASSWORD } as const;
  const { proxySettings } = settings.setting;
  const setting = { ...settings.setting, proxySettings: { ...proxySettings, authInfo } };
  ConfigManager.getInstance().update({ setting });
  const overlay = ConfigManager.getInstance().export();
  // As Windows PowerShell writes it.
  writeFileSync(join(HKW_HOME, 'extra-conf.json'), `\uFEFF${JSON.stringify(overlay)}`, 'utf16le');
  const { passKey, password } = (overlay.setting as Configuration['setting']).proxySettings.authInfo;
  SECRETS.push(passKey!, password);
  await TokenManager.getInstance().start();
});

describe('The archive', () => {
  it('opens with its password, replaces that of the same day and holds no secret', async () => {
    const [token] = TokenManager.getInstance().getTokens();
    await run('initToken', { tokenId: token!.id, sopin: SO_PIN, pin: PIN, label: 'Halvern Vaultline' });
    const login = { tokenId: TokenManager.getInstance().getHVLToken()?.id, userType: UserType.USER };
    expect(await run('login', { ...login, pin: 'wrong-4711' })).toMatchObject({ success: false });
    expect(await run('login', { ...login, pin: PIN })).toMatchObject({ success: true });
    mkdirSync(join(QRE_HOME, 'logs/old'), { recursive: true });
    writeFileSync(join(QRE_HOME, 'logs/old/agent.txt'), 'agent');
    for (const name of ['hvltoken-1.log', 'keyward-20250101.log.1.gz', 'private.txt']) {
      writeFileSync(join(LOG_DIR, name), name);
    }

    await unpack('Fri Dec 05 2025 09:30:00');
    const { folder, names } = await unpack('');
    const ownLog = names.find((name) => /^logs\/keyward-\d+\.log$/.test(name));
    expect(names).toEqual([
      'DiagnosticsInfo.json',
      'config.json',
      'extra-conf.json',
      'hvltoken.conf',
      'hvswkeystore.conf',
      'logs/hvltoken-1.log',
      'logs/keyward-20250101.log.1.gz',
      ownLog,
      'qre-logs/old/agent.txt',
      'system-diagnostics.log',
    ]);
    const read = (name: string) => readFileSync(join(folder, name), 'utf8');
    expect(JSON.parse(read('DiagnosticsInfo.json'))).toEqual({
      ...(await summary()),
      reportGeneratedAt: expect.stringMatching(/^\d{4}(-\d\d){2} \d\d(:\d\d){2}$/),
      timezone: Intl.DateTimeFormat().resolvedOptions().timeZone,
      hvlPackageInfo: JSON.stringify({
        Name: 'Halvern Vaultline',
        Version: 'N/A',
        Source: 'N/A',
        ProviderName: 'N/A',
      }),
      hvlProviderExists: 'Not Exists',
    });
    expect(read('system-diagnostics.log')).toMatch(/Command: ls -ld "\/tmp"\n-+\ndrwx/);
    expect(read(ownLog!)).toContain('handle():ENTER /api/v1/login');
    expect(JSON.parse(read('config.json'))).toMatchObject({ keystores: [{ id: 'HVSWKS' }] });
    expect(JSON.parse(read('extra-conf.json')).setting.proxySettings.authInfo.userName).toBe('alice');
    const all = names.map(read).join('\n');
    for (const secret of SECRETS) expect(all).not.toContain(secret);
  });

  it('tells what Windows says of itself, whatever fails', async () => {
    vi.stubEnv('TEMP', 'C:\\Temp & more');
    const asked = playSystem('win', {
      'certutil -csplist': 'Provider Name: Maker',
      'Get-Package': '[{"Name":"Halvern Vaultline"},{"Name":"Halvern Vaultline"}]',
    });
    const { folder } = await unpack('yesterday');
    const info = JSON.parse(readFileSync(join(folder, 'DiagnosticsInfo.json'), 'utf8'));
    expect(info).toMatchObject({
      issueDateTime: 'yesterday',
      hvlPackageInfo: expect.stringMatching(/("N\/A".*){4}/),
    });
    const report = readFileSync(join(folder, 'system-diagnostics.log'), 'utf8');
    expect(report.match(/^(Command|Provider|Error).*$/gm)).toEqual([
      'Command: certutil -csplist',
      'Provider Name: Maker',
      'Command: icacls "C:\\Temp & more"',
      'Error: icacls C:\\Temp & more: refused',
      'Command: Get-AppLockerPolicy -Effective -Xml',
      'Error: Get-AppLockerPolicy -Effective -Xml: refused',
      'Command: tpmtool getdeviceinformation',
      'Error: tpmtool getdeviceinformation: refused',
    ]);
    expect(asked.join()).not.toContain(ARCHIVE_PASSWORD);
  });

  it('is written while a virus scanner on Windows holds each new file for a moment', async () => {
    expect((await withHeldFiles(() => unpack())).names).toContain('config.json');
  });

  it.each([undefined, {}, { zippwd: '' }])('needs a password: %j', async (parameter) => {
    await expect(run('diagnostics/archive', parameter)).rejects.toThrow('Zip password not supplied.');
  });
});

describe('The summary', () => {
  const ISSUE = 'Issue encountered';
  const CAPTION = '(Get-Ciminstance';

  it.each([
    {
      platform: 'mac',
      answers: { sw_vers: 'macOS\n14.2.1\n23C71\n' },
      expected: { osName: 'macOS 14.2.1', osBuildVersion: '23C71', issueEnc: false },
    },
    {
      platform: 'mac',
      answers: { sw_vers: 'macOS\n14.2.1\n' },
      expected: { osName: ISSUE, osBuildVersion: ISSUE, issueEnc: true },
    },
    {
      platform: 'win',
      answers: {
        [CAPTION]: 'Windows 11 Pro\r\n',
        ver: '\r\nMicrosoft Windows [versión 10.0.19045.3803]\r\n',
      },
      expected: { osName: 'Windows 11 Pro', osBuildVersion: '10.0.19045.3803' },
    },
    {
      platform: 'win',
      answers: { [CAPTION]: 'Windows 11 Pro\r\n', ver: 'unknown' },
      expected: { osName: ISSUE, osBuildVersion: ISSUE },
    },
    { platform: 'lin', answers: {}, expected: { osName: '', osBuildVersion: '' } },
  ])('on $platform reads $answers', async ({ platform, answers, expected }) => {
    playSystem(platform, answers as Record<string, string>);
    expect(await summary()).toMatchObject(expected);
  });

  it('tells a key store that is missing from one that is switched off', async () => {
    vi.spyOn(TokenManager.getInstance(), 'getHVLToken').mockReturnValue(undefined);
    expect(await summary()).toMatchObject({ hvlInitStatus: ISSUE, hvlRegStatus: ISSUE, issueEnc: true });
    const config = ConfigManager.getInstance().getConfig();
    vi.spyOn(ConfigManager.getInstance(), 'getConfig').mockReturnValue({ ...config, keystores: [] });
    expect(await summary()).toMatchObject({
      hvlInitStatus: 'Not enabled',
      hvlRegStatus: 'UNKNOWN',
      issueEnc: false,
    });
  });
});
