import { execFile } from 'node:child_process';
import { X509Certificate } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import tls from 'node:tls';
import { promisify } from 'node:util';
import { type Platform, platform } from '../host';

const COMMAND_TIMEOUT_MS = 10_000;
const KEYCHAIN = '/Library/Keychains/System.keychain';
/** Of Debian and of Red Hat. */
const LINUX_FILES = ['/etc/ssl/certs/ca-certificates.crt', '/etc/pki/tls/certs/ca-bundle.crt'];

let known: { file: string | undefined; list: Promise<string[]> } | undefined;
/** Somebody wants to know what has come since the first reading. */
let isReadAnew = false;

/**
 * The authorities that this computer trusts beside the usual ones, in PEM: those of the operating system, where
 * companies put their own, and of the file that the environment names.
 */
export function ownAuthorities(): Promise<string[]> {
  const file = process.env['NODE_EXTRA_CA_CERTS'];
  if (!known || known.file !== file) known = { file, list: readOwn(file) };
  return known.list;
}

/** Has them read anew. A company may have added its own a moment ago. */
export function forgetAuthorities(): void {
  known = undefined;
  isReadAnew = true;
}

async function readOwn(file: string | undefined): Promise<string[]> {
  const lists = await Promise.all([
    file ? readFile(file, 'utf8').then(split, () => []) : [],
    readSystem().catch(() => []),
  ]);
  return withoutUsual(lists.flat());
}

/** Each once. */
function withoutUsual(certificates: string[]): string[] {
  const toKey = (certificate: string) => certificate.replace(/\s/g, '');
  const own = new Map(certificates.map((certificate) => [toKey(certificate), certificate]));
  for (const usual of tls.rootCertificates) own.delete(toKey(usual));
  return [...own.values()];
}

async function readSystem(): Promise<string[]> {
  // Since Node.js 22.15, which reads them once and keeps to that.
  const { getCACertificates } = tls as { getCACertificates?: (type: 'system') => string[] };
  const listed = getCACertificates?.('system');
  if (listed && !isReadAnew) return listed;
  const readers: Record<Platform, () => Promise<string[]>> = {
    win: async () => (await import('./windows-authorities')).readWindowsAuthorities(),
    mac: readKeychain,
    lin: async () => {
      const file = process.env['SSL_CERT_FILE'] ?? LINUX_FILES.find(existsSync);
      return file ? split(await readFile(file, 'utf8')) : [];
    },
  };
  return [...(listed ?? []), ...(await readers[platform()]().catch(() => []))];
}

/** Lying in the keychain means nothing yet: the system says of each authority whether it is trusted. */
async function readKeychain(): Promise<string[]> {
  const ask = (...args: string[]) => promisify(execFile)('security', args, { timeout: COMMAND_TIMEOUT_MS });
  const { stdout } = await ask('find-certificate', '-a', '-p', KEYCHAIN);
  const authorities = withoutUsual(split(stdout)).filter(
    (certificate) => new X509Certificate(certificate).ca,
  );
  const folder = await mkdtemp(join(tmpdir(), 'authorities-'));
  try {
    const trusted = authorities.map(async (certificate, index) => {
      const file = join(folder, `${index}.pem`);
      await writeFile(file, certificate);
      return ask('verify-cert', '-l', '-L', '-c', file).then(
        () => [certificate],
        () => [],
      );
    });
    return (await Promise.all(trusted)).flat();
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

function split(text: string): string[] {
  return text.match(/-----BEGIN CERTIFICATE-----[^-]+-----END CERTIFICATE-----/g) ?? [];
}
