import { execFileSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import * as pkijs from 'pkijs';
import { beforeAll, describe, expect, it } from 'vitest';
import { issue, toDer } from '../../testbed/world/certificates';
import { Certificate } from './certificate';
import { PKCS7 } from './pkcs7';
import { PKIUtils } from './pki-utils';
import { X509 } from './x509';

const base64 = (file: string | Uint8Array) => Buffer.from(file as string).toString('base64');
const names = ({ certs }: { certs: Certificate[] }) => certs.map((cert) => cert.getSubjectStr());
const run = (program: string, input: string | Buffer, ...args: string[]) =>
  execFileSync(program, args, { input, stdio: ['pipe', 'pipe', 'ignore'] });

/** Three certificates as PEM text and as base64 of their DER. */
let pem: string[];
let der: string[];
beforeAll(async () => {
  const identities = await Promise.all(['A', 'B', 'C'].map((name) => issue({ subject: [['CN', name]] })));
  der = identities.map(({ certificate }) => base64(toDer(certificate)));
  pem = der.map(PKIUtils.toPem);
});

const KEY_BLOCK = '-----BEGIN PRIVATE KEY-----\nAAAA\n-----END PRIVATE KEY-----\n';

describe('X509', () => {
  it('reads the certificates of a PEM file in their order and nothing else', async () => {
    const result = await X509.parse(base64([pem[0], KEY_BLOCK, pem[1], pem[2]].join('')));
    expect(result).toMatchObject({ success: true, error: '', type: '' });
    expect(names(result)).toEqual(['CN=A', 'CN=B', 'CN=C']);
  });

  it.each(['utf8', 'latin1'] as const)(
    'passes over names with umlauts around the blocks, in %s',
    async (encoding) => {
      const text = `Bag Attributes\n    friendlyName: Zoë\n${pem[0]}`;
      expect(names(await X509.parse(Buffer.from(text, encoding).toString('base64')))).toEqual(['CN=A']);
    },
  );

  it('reads DER, its base64 as a text file, and the URL alphabet alike', async () => {
    const urlAlphabet = der[0]!.replaceAll('+', '-').replaceAll('/', '_').replaceAll('=', '');
    for (const file of [der[0]!, base64(der[0]!), urlAlphabet]) {
      expect((await X509.parse(file)).certs).toEqual([expect.objectContaining({ pem: der[0] })]);
    }
  });

  it.each([
    {
      name: 'one damaged block',
      file: () => base64(pem[0] + pem[1]!.replace(/MII.{20}/, 'MIIA')),
      error: /./,
    },
    { name: 'a bundle of another format', file: () => PKCS7.generate(der), error: /Certificate/ },
    { name: 'text that is not base64', file: () => '%%%', error: /base64/ },
    { name: 'an empty file', file: () => '', error: /./ },
    { name: 'a header without a block', file: () => base64('-----BEGIN CERTIFICATE-----'), error: /^$/ },
  ])('gives no certificate at all for $name', async ({ file, error }) => {
    const result = await X509.parse(file());
    expect(result).toMatchObject({ success: false, certs: [], error: expect.stringMatching(error) });
  });

  it("gives the toolkit's JSON of a certificate, and fails without one", () => {
    expect(X509.toJSON(PKIUtils.pemToDer(pem[0]!))).toHaveProperty('subjectPublicKeyInfo');
    expect(() => X509.toJSON(undefined)).toThrow('Failed to create Json');
  });
});

describe('parsePEM', () => {
  it('takes exactly one certificate', () => {
    expect(Certificate.parsePEM(pem[0]!).getSubjectStr()).toBe('CN=A');
    expect(Certificate.parsePEM(der[0]!).getSubjectStr()).toBe('CN=A');
  });

  it.each([
    { name: 'two certificates', text: () => pem[0]! + pem[1]!, error: 'Multiple certificates found in pem' },
    { name: 'no text', text: () => '', error: 'pem is undefined' },
    { name: 'no block', text: () => '-----BEGIN CERTIFICATE-----', error: 'No certificate found in pem' },
    { name: 'something else', text: () => KEY_BLOCK, error: 'Failed to parse pem: ' },
  ])('refuses $name', ({ text, error }) => {
    expect(() => Certificate.parsePEM(text())).toThrow(error);
  });
});

describe('PKCS7', () => {
  it('writes a bundle that openssl and certtool read in the same order', async () => {
    const bundle = PKCS7.generate([pem[2]!, der[0]!, pem[1]!]);
    const file = Buffer.from(bundle, 'base64');
    const subjects = /subject=.*?CN ?= ?(\w)/g;
    const shown = run('openssl', file, 'pkcs7', '-inform', 'DER', '-print_certs', '-noout').toString();
    expect(Array.from(shown.matchAll(subjects), ([, name]) => name)).toEqual(['C', 'A', 'B']);
    expect(run('certtool', file, '--p7-info', '--inder').toString()).toContain('Number of certificates: 3');
    expect(names(await PKCS7.parse(bundle))).toEqual(['CN=C', 'CN=A', 'CN=B']);
  });

  it('reads what openssl and Windows write: DER, PEM as text and PEM as base64', async () => {
    const certificates = join(homedir(), 'certificates.pem');
    writeFileSync(certificates, pem.join(''));
    const write = ['crl2pkcs7', '-nocrl', '-certfile', certificates];
    const text = run('openssl', '', ...write).toString();
    const file = run('openssl', '', ...write, '-outform', 'DER');
    const windowsText = text.replaceAll('PKCS7', 'CERTIFICATE').replaceAll('\n', '\r\n');
    for (const input of [text, base64(text), base64(file), base64(windowsText)]) {
      const result = await PKCS7.parse(input);
      expect(result).toMatchObject({ success: true, type: 'PKCS7', error: '' });
      expect(names(result)).toEqual(['CN=A', 'CN=B', 'CN=C']);
    }
  });

  it('reads a bundle of many certificates', async () => {
    expect((await PKCS7.parse(PKCS7.generate(Array(400).fill(der[0])))).certs).toHaveLength(400);
  });

  it.each([
    { name: 'a text that holds the base64 of a bundle', file: () => base64(PKCS7.generate(der)), error: /./ },
    { name: 'a bundle cut off', file: () => PKCS7.generate(der).slice(0, 800), error: /./ },
    { name: 'a certificate', file: () => der[0]!, error: /ContentInfo/ },
    { name: 'a bundle without certificates', file: bundleWithoutCertificates, error: /^$/ },
  ])('reports $name as a failure', async ({ file, error }) => {
    const result = await PKCS7.parse(file());
    expect(result).toMatchObject({
      success: false,
      type: '',
      certs: [],
      error: expect.stringMatching(error),
    });
  });

  it('writes nothing when one certificate is damaged', () => {
    expect(() => PKCS7.generate([der[0]!, der[1]!.slice(0, 100)])).toThrow();
  });
});

function bundleWithoutCertificates(): string {
  const encapContentInfo = new pkijs.EncapsulatedContentInfo({ eContentType: pkijs.ContentInfo.DATA });
  const content = new pkijs.SignedData({ version: 1, encapContentInfo }).toSchema();
  const contentInfo = new pkijs.ContentInfo({ contentType: pkijs.ContentInfo.SIGNED_DATA, content });
  return base64(new Uint8Array(contentInfo.toSchema().toBER()));
}
