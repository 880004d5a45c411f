import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { withHeldFiles } from '../../../testbed/harness/held-files';
import { LANGUAGES, type Language, listCertificate } from '../../../testbed/windows/certutil';
import { issue, toDer } from '../../../testbed/world/certificates';
import { TEMP_DIR } from '../../core/context-utils';
import { Misc } from '../../core/misc';
import { type CmdResponse, type RunOptions, ShellExec } from '../../core/shell-exec';
import { Certificate } from '../../pki/certificate';
import { toPem } from '../../pki/pem';
import { getOsStoreCert, installCaCertsIntoCaStore, installCertWindowsStore } from './os-store';

vi.mock(import('node:fs/promises'), async (original) =>
  (await import('../../../testbed/harness/held-files')).holdable(original),
);
vi.mock(import('node:fs'), async (original) =>
  (await import('../../../testbed/harness/held-files')).holdable(original),
);

const ENTRY = {
  serialNo: '0a1b',
  subject: 'CN=Alice, OU=Provider = none',
  thumbPrint: '00112233',
  providerName: 'Microsoft Software Key Storage Provider',
};
const list = (language: Language, provider: string | undefined = ENTRY.providerName) =>
  listCertificate(language, '-store', {
    serial: ENTRY.serialNo,
    subject: ENTRY.subject,
    thumbprint: ENTRY.thumbPrint,
    provider,
  });
const NOTHING = { serialNo: '', subject: '', thumbPrint: '', providerName: '' };

const succeeded = { success: true, error: '' };
const failed = (error: string) => ({ success: false, error });
const sha1 = (der: Uint8Array) => createHash('sha1').update(der).digest('hex');
const base64 = (der: Uint8Array) => Buffer.from(der).toString('base64');

interface Run {
  command: string;
  options: RunOptions;
  /** The file that is imported, as it was then. */
  file?: string;
}

/** Stands for Windows: keeps the commands and gives these answers in turn, the last one for ever. */
function answer(...answers: Partial<CmdResponse>[]): Run[] {
  const runs: Run[] = [];
  vi.spyOn(Misc, 'isWin').mockReturnValue(true);
  vi.spyOn(ShellExec.getInstance(), 'runCmd').mockImplementation(async (command, options = {}) => {
    const path = /-FilePath '([^']*)'/.exec(String(command))?.[1];
    runs.push({ command: String(command), options, ...(path && { file: readFileSync(path, 'utf8') }) });
    const next = answers.length > 1 ? answers.shift() : answers[0];
    return { success: true, error: '', stdout: '', ...next };
  });
  return runs;
}

let ca: Uint8Array<ArrayBuffer>;
let intermediate: Uint8Array<ArrayBuffer>;

beforeEach(async () => {
  const root = await issue({ subject: [['CN', 'Root']], isCA: true });
  ca = toDer(root.certificate);
  const issued = await issue({ subject: [['CN', 'Below']], isCA: true, issuer: root });
  intermediate = toDer(issued.certificate);
});

afterEach(() => {
  vi.restoreAllMocks();
  // However a call ends, it leaves no file.
  expect(existsSync(TEMP_DIR) ? readdirSync(TEMP_DIR) : []).toEqual([]);
});

describe('On Windows', () => {
  it.each(LANGUAGES)('in "%s" a certificate is looked up by its thumbprint', async (language) => {
    const runs = answer({ stdout: list(language) });
    expect(await getOsStoreCert(Object.assign(new Certificate(), { pem: base64(ca) }))).toEqual(ENTRY);
    expect(runs).toEqual([
      {
        command: `certutil -silent -user -store my ${sha1(ca)}`,
        options: { shellType: 'cmd', options: { timeout: 120_000 } },
      },
    ]);
  });

  it.each([
    { name: 'certutil fails', response: { success: false, stdout: list('en') } },
    { name: 'it has no private key', response: { stdout: list('fr', '') } },
    { name: 'it has no name', response: { stdout: list('en').replace(/^Subject: .*\r\n/m, '') } },
  ])('a certificate counts as absent when $name', async ({ response }) => {
    answer(response);
    expect(await getOsStoreCert(Object.assign(new Certificate(), { pem: base64(ca) }))).toEqual(NOTHING);
    expect(await getOsStoreCert(undefined)).toEqual(NOTHING);
  });

  it('a certificate is installed unless it is there', async () => {
    const runs = answer({ stdout: '0\r\n' }, {}, { stdout: '1' });
    expect(await installCertWindowsStore(base64(ca), "Trusted'Publisher")).toEqual(succeeded);
    const [question, installation] = runs;
    expect(question!.command).toContain(`'${sha1(ca)}'`);
    expect(installation!.command).toContain("-CertStoreLocation 'Cert:\\CurrentUser\\Trusted''Publisher'");
    expect(installation!.file).toBe(toPem(base64(ca)));
    expect(installation!.options).toEqual({ shellType: 'powershell', options: { timeout: 30_000 } });
    expect(await installCertWindowsStore(base64(ca), 'Root')).toEqual(succeeded);
    expect(runs).toHaveLength(3);
  });

  it('a certificate is installed while a virus scanner holds its file', async () => {
    answer({ stdout: '0' }, {});
    expect(await withHeldFiles(() => installCertWindowsStore(base64(ca), 'Root'))).toEqual(succeeded);
  });

  it.each([
    {
      name: 'the question fails',
      answers: [{ success: false, error: 'denied' }],
      error: 'Failed to check certificate existence: denied',
    },
    {
      name: 'the answer is no number',
      answers: [{ stdout: ' none ' }],
      error: 'Failed to parse certificate existence check result: "none"',
    },
    {
      name: 'the import fails',
      answers: [{ stdout: '0' }, { success: false, error: 'denied' }],
      error: 'Failed to install certificate: denied',
    },
  ])('it says so when $name', async ({ answers, error }) => {
    answer(...answers);
    expect(await installCertWindowsStore(base64(ca), 'CA')).toEqual(failed(error));
  });

  it('roots and other authorities go to their own stores, and a bad one stops none', async () => {
    const runs = answer({ stdout: '0' });
    expect(await installCaCertsIntoCaStore([toPem(base64(ca)), 'AAAA', base64(intermediate)])).toBe(false);
    const stores = runs.map(({ command }) => /CurrentUser\\(\w+)/.exec(command)?.[1]);
    expect(stores).toEqual(['Root', 'Root', 'CA', 'CA']);
    expect(await installCaCertsIntoCaStore([base64(ca), base64(intermediate)])).toBe(true);
    expect(await installCaCertsIntoCaStore([])).toBe(false);
  });
});

it('runs no command elsewhere', async () => {
  const runs = answer();
  vi.mocked(Misc.isWin).mockReturnValue(false);
  expect(await getOsStoreCert(new Certificate())).toEqual(NOTHING);
  expect(await installCertWindowsStore(base64(ca), 'CA')).toEqual(
    failed('This method is only supported on Windows'),
  );
  expect(await installCaCertsIntoCaStore([base64(ca)])).toBe(false);
  expect(runs).toEqual([]);
});
