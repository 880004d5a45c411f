import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import * as pkijs from 'pkijs';
import { v4 as uuidv4 } from 'uuid';
import type { Result } from '../../../common/result';
import type { OsStoreEntry } from '../../../common/token-results';
import { removeHeldFile } from '../../../platform/host/rename-held';
import { TEMP_DIR } from '../../core/context-utils';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { quoteWord } from '../../core/shell-command';
import { type CmdResponse, ShellExec } from '../../core/shell-exec';
import type { Certificate } from '../../pki/certificate';
import { isSelfSigned } from '../../pki/certificate-traits';
import { removeHeader, toPem } from '../../pki/pem';
import { failed, succeeded } from '../outcome';

const log = Logger.getLogger('BaseToken');

const CERTUTIL_TIMEOUT_MS = 120_000;
const POWERSHELL_TIMEOUT_MS = 30_000;

const notThere = (): OsStoreEntry => ({ thumbPrint: '', providerName: '', subject: '', serialNo: '' });

/** The certificate as the user's personal store on Windows lists it. */
export async function getOsStoreCert(cert: Certificate | undefined): Promise<OsStoreEntry> {
  if (!cert || !Misc.isWin()) {
    log.error(`getOsStoreCert():${cert ? 'Only supported on Windows' : 'cert is undefined'}`);
    return notThere();
  }
  try {
    const command = `certutil -silent -user -store my ${thumbprintSha1(cert.pem)}`;
    const options = { timeout: CERTUTIL_TIMEOUT_MS };
    const { success, stdout, error } = await ShellExec.getInstance().runCmd(command, {
      shellType: 'cmd',
      options,
    });
    if (success) return await parseCertificate(stdout);
    log.error(`getOsStoreCert():certutil failed, error = ${error}`);
  } catch (error) {
    log.error(`getOsStoreCert():Caught Exception = ${error}`);
  }
  return notThere();
}

/** Reads what certutil says of one certificate. Its words are in the language of Windows, its lines the same in all. */
export async function parseCertificate(stdout: string): Promise<OsStoreEntry> {
  const find = (line: RegExp, text = stdout) =>
    [...text.matchAll(line)].map(([, value = '']) => value.trim());
  // The dates between them are indented, and other lines follow behind the hash.
  const [names] = stdout.split(/^.*\(sha1\)/m, 1);
  const [serialNo = '', _issuer, subject = ''] = find(/^[^\s:=][^:]*:(.*)$/gm, names);
  const [thumbPrint = ''] = find(/\(sha1\) ?:(.*)$/gm);
  const [_container, providerName = ''] = find(/^ +[^:=]+ = (.*)$/gm);
  const entry = { thumbPrint, providerName, subject, serialNo };
  if (Object.values(entry).includes('')) throw new Error('Failed to parse all required certificate fields.');
  return entry;
}

/** Puts a certificate into one of the user's stores on Windows, unless it is there already. */
export async function installCertWindowsStore(certPem: string, storeType: string): Promise<Result> {
  if (!Misc.isWin()) return failed('This method is only supported on Windows');
  try {
    return await withPemFile(certPem, async (path) => {
      if (!existsSync(path)) return failed('Failed to write certificate to temp file');
      return installFile(path, thumbprintSha1(certPem), `Cert:\\CurrentUser\\${storeType}`);
    });
  } catch (error) {
    log.error(`installCertWindowsStore():Caught Exception = ${error}`);
    return failed(Misc.getErrMsg(error));
  }
}

/** For the tools of Windows, which take a certificate as a file. */
export async function withPemFile<T>(certPem: string, work: (path: string) => Promise<T>): Promise<T> {
  mkdirSync(TEMP_DIR, { recursive: true });
  const path = join(TEMP_DIR, `${uuidv4()}.pem`);
  try {
    writeFileSync(path, toPem(certPem));
    return await work(path);
  } finally {
    try {
      await removeHeldFile(path);
    } catch (error) {
      log.warn(`withPemFile():The file stays, path = ${path}, error = ${error}`);
    }
  }
}

async function installFile(path: string, thumbprint: string, store: string): Promise<Result> {
  const quote = (word: string) => quoteWord('powershell', word);
  const hasThumbprint = `($_.Thumbprint -replace '\\s', '') -eq ${quote(thumbprint)}`;
  const count = await runPowerShell(
    `@(Get-ChildItem -LiteralPath ${quote(store)} | Where-Object { ${hasThumbprint} }).Count`,
  );
  if (!count.success) return failed(`Failed to check certificate existence: ${count.error}`);
  const answer = count.stdout.trim();
  if (!/^\d+$/.test(answer)) {
    return failed(`Failed to parse certificate existence check result: "${answer}"`);
  }
  if (Number(answer) > 0) {
    log.info(`installCertWindowsStore():Already in ${store}, thumbprint = ${thumbprint}`);
    return succeeded();
  }
  const installed = await runPowerShell(
    `Import-Certificate -FilePath ${quote(path)} -CertStoreLocation ${quote(store)}`,
  );
  if (!installed.success) return failed(`Failed to install certificate: ${installed.error}`);
  return succeeded();
}

function runPowerShell(command: string): Promise<CmdResponse> {
  const options = { timeout: POWERSHELL_TIMEOUT_MS };
  return ShellExec.getInstance().runCmd(command, { shellType: 'powershell', options });
}

/** True only when every certificate is in its store afterwards. One that fails doesn't stop the others. */
export async function installCaCertsIntoCaStore(caCerts: string[]): Promise<boolean> {
  if (!Misc.isWin()) {
    log.error('installCaCertsIntoCaStore():Only supported on Windows');
    return false;
  }
  if (caCerts.length === 0) log.warn('installCaCertsIntoCaStore():No certificates');
  let isComplete = caCerts.length > 0;
  for (const caCert of caCerts) {
    const { success, error } = await installCaCert(caCert);
    if (success) continue;
    log.error(`installCaCertsIntoCaStore():error = ${error}`);
    isComplete = false;
  }
  return isComplete;
}

async function installCaCert(caCert: string): Promise<Result> {
  try {
    const certPem = removeHeader(caCert);
    const certificate = pkijs.Certificate.fromBER(Misc.base64ToUint8Array(certPem));
    return await installCertWindowsStore(certPem, isSelfSigned(certificate) ? 'Root' : 'CA');
  } catch (error) {
    return failed(Misc.getErrMsg(error));
  }
}

/** As Windows names a certificate. */
export function thumbprintSha1(certPem: string): string {
  return Misc.calcHash('sha1', Misc.base64ToUint8Array(certPem));
}
