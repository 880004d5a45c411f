import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import type { ScriptInfo } from '../../../common/cert-profile';
import type { PostActionOptions } from '../../../common/post-action';
import { withHeldFiles } from '../../../testbed/harness/held-files';
import { makeToken, PIN, typePins } from '../../../testbed/harness/tokens';
import { type RunningWorld, startWorld } from '../../../testbed/world';
import type { Identity } from '../../../testbed/world/certificates';
import { createScriptSigner, signScript } from '../../../testbed/world/example/scripts';
import { CertManager } from '../../certops/cert-manager';
import { ConfigManager } from '../../core/config/config-manager';
import { TEMP_DIR } from '../../core/context-utils';
import { connectNotices } from '../../core/notices';
import { type CmdResponse, shellExec } from '../../core/shell-exec';
import { writeWholeFile } from '../../core/whole-file';
import { toScriptInfo } from '../../localapi/commands/scripts';
import { startTranslator, t } from '../../locales';
import { Certificate } from '../../pki/certificate';
import { toPem } from '../../pki/pem';
import { type HksCert, HksCertManager } from '../../server/records/hks-cert-manager';
import type { BaseToken } from '../../token/base-token';
import { makeCertified } from '../../token/ops/certificates.fixture';
import { tokenHooks } from '../../token/token-hooks';
import { TokenManager } from '../../token/token-manager';
import { registerActions } from '../actions';
import { ActionFactory } from '../actions/action-factory';
import { surface } from '../notices/notice-surface.fixture';
import { getScriptTimeout, PostActionManager } from './post-action-manager';
import { PostActionRunCache } from './post-action-run-cache';
import { PostScriptService } from './post-script-service';
import { cleanUpOnDelete, showRerunNotification } from './rerun-notices';

vi.mock(import('node:fs/promises'), async (original) =>
  (await import('../../../testbed/harness/held-files')).holdable(original),
);
vi.mock('../../core/whole-file', async (original) => {
  const files = await original<typeof import('../../core/whole-file')>();
  return { ...files, writeWholeFile: vi.fn(files.writeWholeFile) };
});

const manager = PostActionManager.getInstance();
const cache = PostActionRunCache.getInstance();
const mark = join(homedir(), 'it-ran');

let world: RunningWorld;
let signer: Identity;
let token: BaseToken;
let certificate: Certificate;
/** By `uniqueId`. */
const posted = new Map<string, unknown>();

beforeAll(async () => {
  startTranslator('en');
  vi.stubEnv('NODE_ENV', 'development');
  vi.stubEnv('HKW_PLATFORM', 'mac');
  vi.stubEnv('PATH', join(import.meta.dirname, '../../../testbed/mac-tools') + delimiter + process.env.PATH);
  world = await startWorld({ folder: join(homedir(), 'world') });
  vi.stubEnv('HKW_OVERRIDE_CUSTOM_PP_SIGNER_ROOT', world.caFile);
  signer = await createScriptSigner(world.authorities);
  registerActions();
  connectNotices({
    post: (notice) => posted.set(notice.uniqueId!, notice),
    createAction: ActionFactory.create,
    removeUnique: (uniqueId) => posted.delete(uniqueId),
  });

  token = await makeToken();
  TokenManager.getInstance().tokens.set(token.id, token);
  for (const keyId of ['aa', 'bb', 'cc']) await makeCertified(token, undefined, undefined, keyId);
  await CertManager.getInstance().load();
  certificate = token.certificates.values().next().value!;
  tokenHooks.cleanUpOnDelete = cleanUpOnDelete;
});
afterAll(async () => {
  await world?.stop();
  vi.unstubAllEnvs();
});
beforeEach(() => {
  cache.removeAll();
  posted.clear();
});

async function script(text: string, more: Partial<ScriptInfo> = {}, by = signer): Promise<ScriptInfo> {
  const body = await signScript(by, text);
  return {
    id: 'test',
    name: 'Test',
    version: '1',
    type: 'custom',
    platform: 'mac',
    extension: 'sh',
    body,
    ...more,
  };
}

const run = async (info: ScriptInfo, options?: PostActionOptions) =>
  (await manager.runPostActions(token.id, certificate, [{ actionConfig: info, options }]))[0]!;
const errors = () => cache.getAll().map(({ lastSeenError }) => lastSeenError);
const scriptFiles = () => readdirSync(TEMP_DIR).filter((name) => !name.endsWith('.der'));

describe('a signed script', () => {
  it.each(['sh', 'bash', 'SH'])('learns all about its certificate: .%s', async (extension) => {
    const text = `#!/bin/sh
      env | grep ^HV | sort; echo "<$1> <$2>"; openssl x509 -in "$HVCERT_DER_PATH" -noout -fingerprint -sha1`;
    const requestContext = { requestor: 'browser', language: 'fr' } as const;
    const info = await script(text, { extension, args: ['one word; $HOME', "it's"] });
    const { stdout, ...outcome } = await run(info, { requestContext });
    expect(outcome).toMatchObject({ success: true, error: '', exitCode: 0, id: 'test' });
    const variables = Object.fromEntries([...stdout.matchAll(/^(HV\w+)=(.*)$/gm)].map(([, ...pair]) => pair));
    expect(variables).toEqual({
      HVCERT_KEYSTORE_ID: 'TEST',
      HVCERT_SERIAL: certificate.serial,
      HVCERT_SUBJECT: '[["CN",["Alice"]]]',
      HVCERT_COMMON_NAME: 'Alice',
      HVCERT_ISSUER: '[["CN",["Authority"]]]',
      HVCERT_KEYUSAGE: '',
      HVCERT_EXT_KEYUSAGE: '',
      HVCERT_SUBJECT_ALT_NAME: '',
      HVCERT_FINGERPRINT: expect.stringMatching(/^[0-9a-f]{40}$/),
      HVCERT_DER_PATH: join(TEMP_DIR, `${certificate.serial}.der`),
      HV_LOCALE: 'fr',
      HV_TEMP_DIR: TEMP_DIR,
    });
    expect(stdout).toContain("<one word; $HOME> <it's>");
    expect(stdout.replaceAll(':', '').toLowerCase()).toContain(
      `fingerprint=${variables['HVCERT_FINGERPRINT']}`,
    );
    expect(scriptFiles()).toEqual([]);
  });

  it.each([
    {
      name: 'says why',
      text: `[ "$1" = getErrorMsg ] && echo "$2 in $3" && exit; exit 7`,
      exitCode: 7,
      error: '7 in en',
    },
    { name: 'only complains', text: 'echo "No disk" >&2; exit 2', exitCode: 2, error: 'No disk' },
    { name: 'is silent', text: 'exit 2', exitCode: 2, error: 'error.postscript.unknown-error' as const },
    {
      name: 'goes on after a missing command',
      text: 'no-such-tool-here; exit 0',
      extension: 'bash',
      exitCode: -1,
      error: "Script executed with exitCode 0, but script's stderr contains critical errors",
    },
  ])(
    'that fails and $name is kept until it succeeds',
    async ({ text, extension = 'sh', exitCode, error }) => {
      const expected = error === 'error.postscript.unknown-error' ? t(error) : error;
      const failing = await script(`#!/bin/bash\n${text}`, { extension });
      await run(failing);
      expect(await run(failing)).toMatchObject({ success: false, exitCode, error: expected });
      expect(errors()).toEqual([expected]);
      expect((await run(await script('exit 0'))).success).toBe(true);
      expect(errors()).toEqual([]);
    },
  );

  it('ends with everything that it has started when its time is over', async () => {
    const late = await script(
      `#!/bin/sh\n(sleep 1.5; echo late > '${mark}') & trap '' TERM; sleep 1.5; echo > '${mark}'`,
    );
    expect(await run(late, { timeout: 200 })).toMatchObject({
      success: false,
      exitCode: -1,
      error: t('error.postscript.script-execution-terminated'),
    });
    expect(errors()).toHaveLength(1);
    // Longer than it would have needed.
    await new Promise((resolve) => setTimeout(resolve, 2_000));
    expect(existsSync(mark)).toBe(false);
  });

  it('ends with the program, whose next start offers it and those that were to follow', async () => {
    const ending = new PostActionManager();
    const begun = join(homedir(), 'it-began');
    const long = await script(`#!/bin/sh\ntrap '' TERM; echo > '${begun}'; sleep 60; echo > '${mark}'`);
    const next = await script(`#!/bin/sh\necho > '${mark}'`, { id: 'next' });
    const actions = [long, next].map((actionConfig) => ({ actionConfig }));
    const outcomes = ending.runPostActions(token.id, certificate, actions);
    await vi.waitFor(() => expect(existsSync(begun)).toBe(true), { timeout: 30_000 });
    // Also when nobody could end it in order.
    expect(new PostActionManager().getCachesOfToken(token.id)).toMatchObject([
      { scriptInfo: { id: 'test' } },
    ]);
    expect(ending.getCachesOfToken(token.id)).toEqual([]);
    await ending.stop();
    const kept = () => cache.getAll().map(({ scriptInfo }) => scriptInfo.id);
    // The program waits for nothing more.
    expect(kept()).toEqual(['test', 'next']);
    expect(await outcomes).toMatchObject([{ success: false }, { success: false }]);
    expect(kept()).toEqual(['test', 'next']);
    expect(existsSync(mark)).toBe(false);
  });

  it('is offered too when the program ends while it waits for the system’s store', async () => {
    const ending = new PostActionManager();
    let answer = (_isSynced: boolean) => {};
    const isSynced = new Promise<boolean>((resolve) => {
      answer = resolve;
    });
    const ask = vi.spyOn(token, 'getSyncedStatus').mockReturnValueOnce(isSynced);
    const actionConfig = await script(`#!/bin/sh\necho > '${mark}'`);
    const outcomes = ending.runPostActions(token.id, certificate, [{ actionConfig }]);
    await ending.stop();
    expect(errors()).toEqual([t('error.postscript.script-execution-terminated')]);
    answer(true);
    expect(await outcomes).toMatchObject([{ success: false }]);
    expect(existsSync(mark)).toBe(false);
    ask.mockRestore();
  });

  it('is offered too when the system ends what verifies it together with the program', async () => {
    const ending = new PostActionManager();
    let kill = () => {};
    const killed = new Promise<CmdResponse>((resolve) => {
      kill = () => resolve({ success: false, error: '', stdout: '', signal: 'SIGTERM' });
    });
    const runCmd = vi.spyOn(shellExec, 'runCmd').mockReturnValue(killed);
    const actionConfig = await script(`#!/bin/sh\necho > '${mark}'`);
    const outcomes = ending.runPostActions(token.id, certificate, [{ actionConfig }]);
    await vi.waitFor(() => expect(runCmd).toHaveBeenCalled());
    const stopped = ending.stop();
    kill();
    await stopped;
    expect(await outcomes).toMatchObject([{ success: false }]);
    runCmd.mockRestore();
    expect(errors()).toEqual([t('error.postscript.script-execution-terminated')]);
  });

  it('that finds the disk full says so, and can be repeated', async () => {
    vi.mocked(writeWholeFile).mockImplementationOnce(() => {
      throw Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC' });
    });
    expect(await run(await script('exit 0'))).toMatchObject({ success: false, error: 'The disk is full.' });
    expect(errors()).toEqual(['The disk is full.']);
  });

  it('that has run counts as run while a virus scanner on Windows holds its file', async () => {
    const info = await script('exit 0');
    expect(await withHeldFiles(() => run(info))).toMatchObject({ success: true });
    expect(scriptFiles()).toEqual([]);
  });

  it('whose signature nobody can judge for want of a file can be repeated too', async () => {
    const inTheWay = join(TEMP_DIR, 'signer.pem');
    mkdirSync(inTheWay, { recursive: true });
    expect(await run(await script('exit 0'))).toMatchObject({ success: false });
    rmSync(inTheWay, { recursive: true });
    expect(errors()).toEqual([t('error.postscript.file-write-failed')]);
  });

  it('keeps what was to follow when the card is pulled out', async () => {
    const { tokens } = TokenManager.getInstance();
    const pull = vi.spyOn(shellExec, 'runScript').mockImplementationOnce(async () => {
      tokens.delete(token.id);
      return { success: true, stdout: '', error: '' } as CmdResponse;
    });
    const scripts = [await script('exit 0'), await script('exit 0', { id: 'next' })];
    const actions = scripts.map((actionConfig) => ({ actionConfig }));
    const outcomes = await manager.runPostActions(token.id, certificate, actions);
    pull.mockRestore();
    tokens.set(token.id, token);
    expect(outcomes.map(({ success }) => success)).toEqual([true, false]);
    expect(manager.getCachesOfToken(token.id)).toMatchObject([{ scriptInfo: { id: 'next' } }]);
  });

  it('waits until the certificate is in the store of the system', async () => {
    const isSynced = vi.spyOn(token, 'getSyncedStatus').mockResolvedValue(false);
    const outcome = await run(await script(`#!/bin/sh\necho > '${mark}'`));
    expect(outcome.error).toContain('not synchronized to the Windows Certificate Store');
    expect(errors()).toEqual([outcome.error]);
    expect(existsSync(mark)).toBe(false);
    isSynced.mockRestore();
  });
});

describe('never runs', () => {
  const TEXT = `#!/bin/sh\necho > '${mark}'`;
  const swap = async () => {
    const { body, ...info } = await script(TEXT);
    const other = Buffer.from(Buffer.from(TEXT.replace('echo', 'exec')).toString('base64'));
    const der = Buffer.from(body, 'base64');
    other.copy(der, der.indexOf(Buffer.from(TEXT).toString('base64')));
    return { ...info, body: der.toString('base64') };
  };

  it.each([
    { name: 'an unsigned script', make: () => script('', { body: Buffer.from(TEXT).toString('base64') }) },
    { name: 'an altered script', make: swap },
    {
      name: 'the script of an expired signer',
      make: async () => script(TEXT, {}, await createScriptSigner(world.authorities, -1)),
    },
    {
      name: 'the script of a revoked signer',
      make: async () => {
        const revoked = await createScriptSigner(world.authorities);
        const serialNumber = Buffer.from(revoked.certificate.serialNumber.valueBlock.valueHexView).toString(
          'hex',
        );
        world.state.certificates.push({
          record: { serialNumber } as never,
          authority: 'root',
          revocation: { at: new Date().toISOString() },
        });
        return script(TEXT, {}, revoked);
      },
    },
    { name: 'a script whose name leads out of its folder', make: () => script(TEXT, { id: '../../evil' }) },
    { name: 'a hidden script', make: () => script(TEXT, { id: '.profile' }) },
  ])('$name, and the user reads why', async ({ make }) => {
    const result = await run(await make());
    expect(result).toMatchObject({
      success: false,
      exitCode: -1,
      error: t('error.postscript.signature-invalid'),
      stderr: '',
    });
    expect(existsSync(mark)).toBe(false);
    expect(scriptFiles()).toEqual([]);
    // To run it again can't help.
    expect(errors()).toEqual([]);
  });

  it.each([
    [{ platform: 'win' }, "Couldn't execute win script on non-win platform."],
    [{ platform: 'LIN' }, "Couldn't execute linux script on non-linux platform."],
    [{ platform: 'sun' }, 'Unsupported script platform [sun] encountered.'],
    [{ extension: 'py' }, 'Unsupported script extension [py] encountered.'],
    [{ type: 'internal' }, 'Unsupported script type [internal] encountered.'],
    [{ id: '' }, "Invalid script config, it doesn't contain required fields."],
    [{ body: '' }, 'Invalid script content:length must be non-zero.'],
  ])('a script with %j', async (change, error) => {
    expect(await run(await script(TEXT, change))).toMatchObject({ success: false, error });
    expect(existsSync(mark)).toBe(false);
    expect(errors()).toEqual([]);
  });
});

describe('on Windows a system script', () => {
  const body = Buffer.from('Write-Output "Hi"').toString('base64');
  const info = {
    id: 'sys',
    name: 'Sys',
    version: '1',
    type: 'System',
    platform: 'win',
    extension: 'ps1',
    body,
  };
  const answer = (stdout: string): CmdResponse => ({ success: true, error: '', stdout, code: 0 });

  it.each([
    { status: 'Valid', runs: 1 },
    { status: 'NotSigned', runs: 0 },
    { status: 'Valid UnknownError', runs: 0 },
  ])('with the signature "$status" runs $runs times', async ({ status, runs }) => {
    vi.stubEnv('HKW_PLATFORM', 'win');
    const path = join(TEMP_DIR, 'sys.ps1');
    const runCmd = vi.spyOn(shellExec, 'runCmd').mockImplementation(async (command) => {
      expect(command).toContain(`Get-AuthenticodeSignature -FilePath '${path}'`);
      return answer(String(command).endsWith('Status') ? `${status}\r\n` : 'AB12');
    });
    const runScript = vi.spyOn(shellExec, 'runScript').mockImplementation(async (file) => {
      expect(readFileSync(file, 'utf8')).toBe('Write-Output "Hi"');
      return answer('Hi');
    });
    const outcome = await run(info);
    expect(outcome).toMatchObject({
      success: runs === 1,
      error: runs === 1 ? '' : t('error.postscript.signature-invalid'),
    });
    expect(runScript).toHaveBeenCalledTimes(runs);
    expect(existsSync(path)).toBe(false);
    runCmd.mockRestore();
    runScript.mockRestore();
    vi.stubEnv('HKW_PLATFORM', 'mac');
  });
});

it.each([
  { configured: 500, asked: undefined, limit: 1_000 },
  { configured: 900_000, asked: undefined, limit: 600_000 },
  { configured: 0, asked: 0, limit: 30_000 },
  { configured: 500, asked: 5_000, limit: 5_000 },
  { configured: 500, asked: 2 ** 40, limit: 600_000 },
  { configured: 2_000, asked: -1, limit: 2_000 },
])(
  'allows $limit ms when $configured are configured and $asked asked for',
  ({ configured, asked, limit }) => {
    const config = ConfigManager.getInstance().getServiceConfig('PostScriptService');
    const getConfig = vi
      .spyOn(ConfigManager.getInstance(), 'getServiceConfig')
      .mockReturnValue({ ...config, setting: { ...config.setting, msTimeout: configured } });
    expect(getScriptTimeout({ timeout: asked })).toBe(limit);
    getConfig.mockRestore();
  },
);

describe('a certificate with failed scripts', () => {
  const noticeId = () => `RunScriptsAction-${certificate.spkiHash}`;
  const conditional = (id: string) =>
    script(`#!/bin/sh\n[ "$1" = getErrorMsg ] && exit 1; test -e "$HOME/${id}"`, { id });
  const fix = (id: string) => writeFileSync(join(homedir(), id), '');
  const rerun = (actionConfig: ScriptInfo) =>
    PostScriptService.getInstance().runScript(token.id, certificate.id, actionConfig);

  it('is offered at each start until all of them have succeeded', async () => {
    const [first, second] = [await conditional('first'), await conditional('second')];
    await run(first);
    await run(second);
    // The store of the system has a copy, and was read last.
    const { certificates } = CertManager.getInstance();
    const copy = Certificate.parsePEM(toPem(certificate.pem));
    certificates.set('copy', Object.assign(copy, { tokenId: 'WINOS-0', keyStoreType: 'Platform' }));
    showRerunNotification();
    certificates.delete('copy');
    expect([...posted.keys()]).toEqual([noticeId()]);
    expect(posted.get(noticeId())).toMatchObject({
      actionName: 'RunScriptsAction',
      messageParm: { subject: 'CN=Alice', serial: certificate.serial },
      actionParm: { tokenId: token.id, certId: certificate.id, certSpkiHash: certificate.spkiHash },
    });
    expect(await rerun(first)).toEqual({ success: false, error: t('error.postscript.unknown-error') });
    fix('first');
    expect(await rerun(first)).toEqual({ success: true, error: '' });
    expect(posted.size).toBe(1);
    fix('second');
    await rerun(second);
    expect(posted.size).toBe(0);
  });

  it('is offered a script still when nobody could judge its signature meanwhile', async () => {
    const failing = await conditional('offline');
    await run(failing);
    showRerunNotification();
    const judge = vi.spyOn(shellExec, 'runCmd').mockResolvedValue({ success: false, error: '', stdout: '' });
    expect(await rerun(failing)).toEqual({ success: false, error: t('error.postscript.signature-invalid') });
    judge.mockRestore();
    expect([errors().length, posted.size]).toEqual([1, 1]);
    fix('offline');
    expect(await rerun(failing)).toEqual({ success: true, error: '' });
    expect(posted.size).toBe(0);
  });

  it('is forgotten once it has expired', async () => {
    await run(await script('exit 1'));
    showRerunNotification();
    expect(posted.size).toBe(1);
    vi.useFakeTimers({ now: Date.parse(certificate.notAfter) + 1_000, toFake: ['Date'] });
    showRerunNotification();
    vi.useRealTimers();
    expect(errors()).toEqual([]);
    expect(posted.size).toBe(0);
  });

  it('leads the user to the dashboard', async () => {
    const action = ActionFactory.create('RerunPostScriptAction');
    expect(await action.execute()).toEqual({ success: false, error: 'certSpkiHash is not set.' });
    action.actionParm = { certSpkiHash: 'ab' };
    expect(await action.execute()).toEqual({ success: false, error: 'tokenId or profileId is not set.' });
    expect(surface.openDashboard).not.toHaveBeenCalled();
    action.actionParm = { certSpkiHash: 'ab', tokenId: 'T-0' };
    expect(await action.execute()).toEqual({ success: true, error: '' });
    const parameter = { type: 'Action', actionType: 'RunScriptsAction', data: action.actionParm };
    expect(surface.sendToWindows).toHaveBeenCalledWith(
      expect.objectContaining({ from: 'ActionManager', parameter }),
    );
  });
});

describe('the deletion of inactive certificates', () => {
  const deletion = (...args: string[]): ScriptInfo => ({
    ...{ id: 'clean-up', name: 'Clean up', version: '---', extension: 'none', platform: 'mac', body: '' },
    type: { processName: 'delete-inactive-certs' },
    args,
    order: 99,
  });

  it('comes last, waits for every script, and spares what is not named', async () => {
    typePins(PIN);
    const [, old, kept] = [...token.certificates.values()];
    const failing = await script('exit 1', { order: 1 });
    const actions = [deletion(old!.thumbprintSha256, 'gone'), failing].map((actionConfig) => ({
      actionConfig,
    }));
    const blocked = await manager.runPostActions(token.id, certificate, actions);
    expect(actions.map(({ actionConfig }) => actionConfig.id)).toEqual(['test', 'clean-up']);
    expect(blocked[1]).toMatchObject({ success: false, error: t('delete-inactive-cert.pp-script-required') });
    expect(errors()).toHaveLength(2);

    await run(await script('exit 0'));
    const clean = manager.getCachesOfToken(token.id)[0]!.scriptInfo;
    expect(await run(clean)).toMatchObject({
      success: true,
      exitCode: 0,
      stdout: t('delete-inactive-cert.success'),
    });
    expect(errors()).toEqual([]);
    expect([...token.certificates.values()]).toEqual([certificate, kept]);
    expect(CertManager.getInstance().getAll()).toHaveLength(2);
  });

  it('names those that stay', async () => {
    const [, kept] = [...token.certificates.values()];
    vi.spyOn(token, 'deleteCert').mockResolvedValueOnce({ success: false, error: 'locked' });
    expect((await run(deletion(kept!.thumbprintSha256, 'gone'))).error).toBe(
      `Failed to delete 1 out of 1 inactive certificates. Thumbprints of failed certificates: ${kept!.thumbprintSha256}.`,
    );
    expect(errors()).toHaveLength(1);
  });

  it('asks again for what nobody could name when the certificate came', async () => {
    typePins(PIN);
    const [, old] = [...token.certificates.values()];
    const records = HksCertManager.getInstance();
    const find = vi.spyOn(records, 'getCertBythumbprint').mockRejectedValueOnce(new Error('No network'));
    find.mockResolvedValue({ certProfileId: 'p' } as HksCert);
    vi.spyOn(records, 'getInactiveCerts').mockResolvedValue([old as object as HksCert]);
    expect(await run({ ...deletion(), args: undefined })).toMatchObject({ error: 'No network' });
    // As the dashboard sends it back.
    const [kept] = manager.getCachesOfToken(token.id);
    expect(await run(toScriptInfo(JSON.parse(JSON.stringify(kept!.scriptInfo))))).toMatchObject({
      success: true,
    });
    expect([...token.certificates.values()]).toEqual([certificate]);
  });
});
