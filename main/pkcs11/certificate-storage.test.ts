import { createHash, generateKeyPairSync } from 'node:crypto';
import * as pkijs from 'pkijs';
import { beforeAll, expect, it } from 'vitest';
import { makeToken, PIN } from '../../testbed/harness/tokens';
import { engine, issue } from '../../testbed/world/certificates';
import { csr2pem, toPem } from '../pki/pem';
import type { Crypto } from './crypto';
import { CryptoKey } from './crypto-key';
import { generateEc } from './keys.fixture';
import { X509CertificateRequest } from './x509-certificate-request';

const ECDSA = { name: 'ECDSA', namedCurve: 'P-256', token: true };
let container: Crypto;

beforeAll(async () => {
  container = (await makeToken()).crypto!;
  await container.login(PIN);
});

async function makeRequest(): Promise<Uint8Array<ArrayBuffer>> {
  const { keys, certificate } = await issue({ subject: [['CN', 'Requested']] });
  const request = new pkijs.CertificationRequest({ subject: certificate.subject });
  await request.subjectPublicKeyInfo.importKey(keys.publicKey, engine);
  await request.sign(keys.privateKey, 'SHA-256', engine);
  return new Uint8Array(request.toSchema().toBER());
}

it('gives a new key pair an id that follows from the public key', async () => {
  const { subtle, keyStorage } = container;
  const { privateKey, publicKey } = await subtle.generateKey(ECDSA, false, ['sign', 'verify']);
  const digest = createHash('sha1').update(new Uint8Array(await subtle.exportKey('spki', publicKey)));
  const id = digest.digest('hex').slice(0, 32);
  expect((privateKey as CryptoKey).id).toMatch(new RegExp(`^private-[0-9a-f]{16}-${id}$`));
  expect(await keyStorage.keys()).toEqual([(privateKey as CryptoKey).id, (publicKey as CryptoKey).id]);
});

it('imports a certificate beside the key that it belongs to', async () => {
  const { certStorage } = container;
  const { publicKey } = generateEc(container, '0102');
  const { certificate } = await issue({
    subject: [
      ['O', 'Maker'],
      ['CN', 'First'],
      ['CN', 'Second'],
    ],
    serial: 200,
  });
  certificate.subjectPublicKeyInfo = pkijs.PublicKeyInfo.fromBER(
    new Uint8Array(publicKey.getAttribute('publicKeyInfo')),
  );
  const der = new Uint8Array(certificate.toSchema(true).toBER());

  const imported = await certStorage.importCert('raw', der, ECDSA, ['verify']);
  expect(imported).toMatchObject({ type: 'x509', label: 'First', token: true });
  expect(imported.id).toMatch(/^x509-[0-9a-f]{16}-0102$/);
  expect(imported.p11Object?.getAttribute('serial').toString('hex')).toBe('020200c8');
  expect(await certStorage.getValue(imported.id)).toEqual(der);

  const found = await certStorage.getItem(imported.id);
  expect(found.publicKey?.id).toBe(CryptoKey.getID(publicKey));
  expect(JSON.parse(JSON.stringify(found))).toMatchObject({
    publicKey: { type: 'public', usages: ['verify'] },
    subjectName: 'O=Maker, CN=First, CN=Second',
    serialNumber: '00c8',
    value: Buffer.from(der).toString('base64url'),
  });
});

it('takes raw bytes that are no certificate for a request', async () => {
  const request = await container.certStorage.importCert('raw', await makeRequest(), ECDSA, ['verify']);
  expect(request).toBeInstanceOf(X509CertificateRequest);
  expect(request).toMatchObject({ type: 'request', label: 'X509 Request', subjectName: 'CN=Requested' });
  expect(await container.certStorage.keys()).toContain(request.id);
});

it.each([
  { algorithm: { ...ECDSA, token: false }, keys: generateKeyPairSync('ec', { namedCurve: 'P-256' }) },
  {
    algorithm: { name: 'RSASSA-PKCS1-v1_5', hash: { name: 'SHA-256' }, token: false },
    keys: generateKeyPairSync('rsa', { modulusLength: 2048 }),
  },
])('keeps a certificate with a key for $algorithm.name for the session until it is stored', async (row) => {
  const { certStorage } = container;
  const { certificate } = await issue({ subject: [['CN', 'Passing']] });
  const spki = row.keys.publicKey.export({ format: 'der', type: 'spki' });
  certificate.subjectPublicKeyInfo = pkijs.PublicKeyInfo.fromBER(new Uint8Array(spki));
  const pem = toPem(Buffer.from(certificate.toSchema(true).toBER()).toString('base64'));
  const imported = await certStorage.importCert('pem', pem, { ...row.algorithm, label: 'Mine' }, ['verify']);
  expect([imported.label, await certStorage.hasItem(imported)]).toEqual(['Mine', false]);
  const id = await certStorage.setItem(imported);

  // No key of the token belongs to it, so the one inside serves.
  const { publicKey } = await certStorage.getItem(id);
  expect(publicKey?.algorithm).toMatchObject(row.algorithm);
  expect(Buffer.from(await container.subtle.exportKey('spki', publicKey!))).toEqual(spki);
});

it.each([
  {
    format: 'pem',
    data: '-----BEGIN PRIVATE KEY-----\nAAAA\n-----END PRIVATE KEY-----',
    error: /^data: Is not correct PEM/,
  },
  { format: 'pem', data: 'no PEM', error: /^data: Is not correct PEM/ },
  { format: 'pem', data: csr2pem('AAAA'), error: 'Cannot parse PKCS10 certificate request' },
  { format: 'pem', data: new Uint8Array(), error: 'data: Is not type string' },
  { format: 'raw', data: 'text', error: 'data: Is not type ArrayBuffer or ArrayBufferView' },
  { format: 'raw', data: Buffer.from('bytes'), error: /^Cannot parse Certificate or Certificate Request/ },
  { format: 'der', data: new Uint8Array(), error: "format: Is invalid value. Must be 'raw', 'pem'" },
])('refuses to import $data as $format', async ({ format, data, error }) => {
  const { certStorage } = container;
  await expect(certStorage.importCert(format as 'raw', data, ECDSA, [])).rejects.toThrow(error);
});
