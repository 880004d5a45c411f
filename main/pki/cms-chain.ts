import { existsSync } from 'node:fs';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { removeHeldFile } from '../../platform/host/rename-held';
import { TEMP_DIR } from '../core/context-utils';
import { Lock } from '../core/lock';
import { Logger } from '../core/logger';
import { Misc } from '../core/misc';
import { quoteWord } from '../core/shell-command';
import { type CmdResponse, shellExec } from '../core/shell-exec';
import type { Certificate } from './certificate';
import type { TimestampInfo } from './cms-timestamp';
import { toPem } from './pem';
import { X509 } from './x509';

/** Trust in a signer's certificate, as the operating system's own chain engine judges it. */

const logger = Logger.getLogger('CMS');
const lock = new Lock();

/** The chain engine was never asked, so the certificate may well be good. */
export class ChainFileError extends Error {
  override readonly name = 'ChainFileError';
}

interface ChainCheck {
  success: boolean;
  /** "Expired signer certificate" when the chain engine has no other objection than that. */
  warning: string;
  error: string;
}

const TRUSTED: ChainCheck = { success: true, warning: '', error: '' };
const EXPIRED_WARNING = 'Expired signer certificate';
const CODE_PURPOSES = ['id-kp-codeSigning', 'anyExtendedKeyUsage'];
const SIGNING_USAGES = ['digitalSignature', 'nonRepudiation'];
const REVOKED = 'Signer certificate has been revoked';

const refused = (error: string): ChainCheck => ({ success: false, warning: '', error });
const expired = (error: string): ChainCheck => ({ success: false, warning: EXPIRED_WARNING, error });
const untrusted = (reason: string) => refused(`CA chain validation failed with error=${reason}`);

/** Fails unless the certificate is trusted now, or was trusted when a time stamp says that it signed. */
export async function verifyCaChain(
  signer: Certificate,
  certificates: readonly Certificate[],
  timestamp: TimestampInfo | undefined,
): Promise<void> {
  if (!maySignCode(signer)) {
    throw new Error(`The certificate of ${signer.getSubjectStr()} is not for signing code`);
  }
  const check = await verifySignerCaChain(signer, intermediates(certificates), timestamp?.timestamp);
  if (check.success) return;
  if (check.warning !== EXPIRED_WARNING) {
    throw new Error(`Failed to verify the signer cert CA chain, err=${check.error}`);
  }
  if (!timestamp) throw new Error('Signer certificate has been expired, and no TST info found to process');
  const tsaCheck = await verifyTsaCaChain(timestamp.signerCert, timestamp.certs);
  if (!tsaCheck.success) throw new Error(`Failed to verify the TSA cert chain, err=${tsaCheck.error}`);
  const signedAt = timestamp.timestamp.getTime();
  if (!(signedAt > Date.parse(signer.notBefore) && signedAt < Date.parse(signer.notAfter))) {
    throw new Error('TST timestamp is not valid');
  }
}

/**
 * A certificate that states purposes serves no others (RFC 5280, 4.2.1.12). Otherwise every web server's
 * certificate could sign scripts, and every signed mail that quotes a stranger would be one.
 */
function maySignCode(signer: Certificate): boolean {
  const usages = signer.getKeyUsage();
  // One for encryption alone gives no signatures at all (4.2.1.3).
  if (usages !== '' && !usages.split(',').some((usage) => SIGNING_USAGES.includes(usage))) return false;
  const purposes = signer.getExtendedKeyUsage();
  return purposes === '' || purposes.split(',').some((purpose) => CODE_PURPOSES.includes(purpose));
}

export function verifyTsaCaChain(
  tsa: Certificate,
  certificates: readonly Certificate[],
): Promise<ChainCheck> {
  return verifySignerCaChain(tsa, intermediates(certificates));
}

/** CA certificates without the self-issued ones: trust anchors come from the operating system alone. */
function intermediates(certificates: readonly Certificate[]): Certificate[] {
  return certificates.filter(({ isCA, subject, issuer }) => isCA && subject !== issuer);
}

/** `signedAt`: when the certificate must have been trusted if it has expired since. */
export async function verifySignerCaChain(
  certificate: Certificate,
  authorities: readonly Certificate[],
  signedAt?: Date,
): Promise<ChainCheck> {
  if (Misc.isWin()) return verifyCaChainWin(certificate);
  if (Misc.isMac()) return verifyCaChainMac(certificate, authorities, signedAt);
  return verifyCaChainLinux(certificate, authorities);
}

export function verifyCaChainLinux(_certificate: Certificate, _authorities: readonly Certificate[]): never {
  throw new Error('Not yet implemented.');
}

/** Windows finds the intermediate certificates itself. */
export function verifyCaChainWin(certificate: Certificate): Promise<ChainCheck> {
  return withCertificateFiles(async (write) => {
    const path = quoteWord('powershell', await write('signer_cert.pem', certificate));
    // Every outcome but a plain yes must end with another exit code than 0.
    const command = `if (Test-Certificate -Cert (Get-PfxCertificate -LiteralPath ${path})) { exit 0 }; exit 1`;
    return judgeTestCertificate(await shellExec.runCmd(command, { shellType: 'powershell' }));
  });
}

function judgeTestCertificate({ success, stdout, error }: CmdResponse): ChainCheck {
  if (success) return TRUSTED;
  const [firstLine = ''] = error.trim().split(/\r?\n/, 1);
  const objections = new Set(`${stdout}\n${error}`.match(/CERT_TRUST_\w+/g));
  if (objections.has('CERT_TRUST_IS_REVOKED')) return refused(REVOKED);
  // One who made the certificate himself can let it expire too, so expiry must be the only objection.
  const onlyExpired = objections.size === 1 && objections.has('CERT_TRUST_IS_NOT_TIME_VALID');
  return onlyExpired ? expired(firstLine) : untrusted(firstLine);
}

export function verifyCaChainMac(
  certificate: Certificate,
  authorities: readonly Certificate[],
  signedAt = new Date(Date.parse(certificate.notAfter) - 1000),
): Promise<ChainCheck> {
  return withCertificateFiles(async (write) => {
    const verify = (...args: string[]) => shellExec.runCmd(['security', 'verify-cert', ...args]);
    const signer = ['-c', await write('signer.pem', certificate)];

    const isRevoked = async (...date: string[]) => {
      const { success, error } = await verify(...signer, '-R', 'ocsp', ...date);
      if (error.includes('CSSMERR_TP_CERT_REVOKED')) return true;
      if (!success) logger.warn(`verifyCaChainMac(): Revocation check failed, ignored: ${error}`);
      return false;
    };
    if (await isRevoked()) return refused(REVOKED);

    const chain = [...signer];
    for (const [index, authority] of authorities.entries()) {
      chain.push('-c', await write(`ca_${index}.pem`, authority));
    }
    for (const [index, root] of (await extraRoots()).entries()) {
      chain.push('-r', await write(`root_${index}.pem`, root));
    }
    const today = await verify(...chain);
    if (today.success) return TRUSTED;
    if (!today.error.includes('CSSMERR_TP_CERT_EXPIRED')) return untrusted(today.error);

    // The tool names one objection of several, so ask again as of the day when the certificate was used.
    const date = ['-d', signedAt.toISOString().slice(0, 19).replace('T', '-')];
    if (await isRevoked(...date)) return refused(REVOKED);
    const then = await verify(...chain, ...date);
    return then.success ? expired(today.error) : untrusted(then.error);
  });
}

/** Trust anchors that the environment may add, for test installations. */
async function extraRoots(): Promise<Certificate[]> {
  const path = process.env.HKW_OVERRIDE_CUSTOM_PP_SIGNER_ROOT;
  if (!path) return [];
  if (existsSync(path)) return (await X509.parse(await readFile(path, 'base64'))).certs;
  logger.warn(`verifyCaChainMac(): The path ${path} does not exist`);
  return [];
}

type Write = (name: string, certificate: Certificate) => Promise<string>;

/**
 * The chain engines read files: whatever `check` writes is gone when it ends. The names are fixed, so checks
 * wait for each other: one must never judge the certificate of another.
 */
function withCertificateFiles(check: (write: Write) => Promise<ChainCheck>): Promise<ChainCheck> {
  return lock.acquire('files', async () => {
    const paths: string[] = [];
    try {
      return await check(async (name, certificate) => {
        const path = join(TEMP_DIR, name);
        paths.push(path);
        try {
          await mkdir(TEMP_DIR, { recursive: true });
          await writeFile(path, toPem(certificate.pem));
        } catch (cause) {
          throw new ChainFileError(Misc.getErrMsg(cause), { cause });
        }
        return path;
      });
    } catch (error) {
      if (error instanceof ChainFileError) throw error;
      return refused(Misc.getErrMsg(error));
    } finally {
      for (const path of paths) {
        await removeHeldFile(path).catch((error) => logger.warn(`Cannot remove ${path}: ${error}`));
      }
    }
  });
}
