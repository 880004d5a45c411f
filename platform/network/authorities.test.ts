import { execFileSync } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, join, resolve } from 'node:path';
import tls from 'node:tls';
import { afterEach, expect, it, onTestFinished, vi } from 'vitest';
import { forgetAuthorities, ownAuthorities } from './authorities';

/** As an old runtime has it, which can't read the system's list. */
Object.assign(tls, { getCACertificates: undefined });

afterEach(() => vi.unstubAllEnvs());

function makeAuthority(name: string): { file: string; pem: string } {
  const file = join(homedir(), `${name}.pem`);
  const subject = ['-subj', `/CN=${name}`];
  const key = ['-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:P-256', '-nodes', '-keyout', '/dev/null'];
  execFileSync('openssl', ['req', '-x509', ...key, ...subject, '-out', file], { stdio: 'ignore' });
  return { file, pem: readFileSync(file, 'utf8').trim() };
}

it.each(['lin', 'mac'])('finds the authorities that a company has added on "%s"', async (platform) => {
  const company = makeAuthority('company');
  const extra = makeAuthority('extra');
  const store = join(homedir(), 'store.pem');
  writeFileSync(store, [tls.rootCertificates[0], company.pem].join('\n'));
  vi.stubEnv('NODE_ENV', 'development');
  vi.stubEnv('HKW_PLATFORM', platform);
  vi.stubEnv('PATH', [resolve('testbed/mac-tools'), process.env.PATH].join(delimiter));
  vi.stubEnv('SSL_CERT_FILE', store);
  for (const { file, expected } of [
    { file: undefined, expected: [company.pem] },
    { file: extra.file, expected: [extra.pem, company.pem] },
    { file: '/no/such/file', expected: [company.pem] },
  ]) {
    vi.stubEnv('NODE_EXTRA_CA_CERTS', file);
    forgetAuthorities();
    expect(await ownAuthorities()).toEqual(expected);
  }
});

it('finds an authority that has come since a runtime made its own list, which it never renews', async () => {
  const [old, fresh] = [makeAuthority('old'), makeAuthority('fresh')];
  Object.assign(tls, { getCACertificates: () => [`${old.pem}\n`] });
  onTestFinished(() => void Object.assign(tls, { getCACertificates: undefined }));
  const store = join(homedir(), 'store.pem');
  writeFileSync(store, [old.pem, fresh.pem].join('\n'));
  vi.stubEnv('NODE_ENV', 'development');
  vi.stubEnv('HKW_PLATFORM', 'lin');
  vi.stubEnv('SSL_CERT_FILE', store);
  vi.stubEnv('NODE_EXTRA_CA_CERTS', undefined);
  forgetAuthorities();
  expect(await ownAuthorities()).toEqual([old.pem, fresh.pem]);
});

it('leaves out what lies in the keychain of macOS and is not trusted', async () => {
  const { file } = makeAuthority('stranger');
  const tool = join(homedir(), 'security');
  writeFileSync(tool, `#!/bin/sh\n[ "$1" = find-certificate ] && cat '${file}'\n`, { mode: 0o755 });
  vi.stubEnv('NODE_ENV', 'development');
  vi.stubEnv('HKW_PLATFORM', 'mac');
  vi.stubEnv('NODE_EXTRA_CA_CERTS', undefined);
  vi.stubEnv('PATH', [homedir(), process.env.PATH].join(delimiter));
  forgetAuthorities();
  expect(await ownAuthorities()).toEqual([]);
});
