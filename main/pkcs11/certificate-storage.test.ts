import { createHash } from 'node:crypto';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { type ObjectIdentifier, OctetString } from 'asn1js';
import * as pkijs from 'pkijs';
import { beforeAll, expect, it } from 'vitest';
import * as core from 'webcrypto-core';
import { createCryptoki } from '../../companions/hvswkeystore';
import { KeyType } from '../../platform/cryptoki/constants';
import { engine, issue, toDer } from '../../testbed/certificates';
import { csr2pem, toPem } from '../pki/pem';
import { generateEc, makeToken, openContainer, PIN } from './container.fixture';
import type { Crypto } from './crypto';
import { CryptoKey, type RequestedAlgorithm } from './crypto-key';
import { GUID } from './digest';
import { EcCryptoKey } from './key-kinds';
import { X509CertificateRequest } from './x509-certificate-request';

/** As much of ECDSA as certificates need: new keys, and public keys in and out. */
class PublicKeyProvider extends core.ProviderCrypto {
  readonly name = 'ECDSA';
  readonly usages = { privateKey: ['sign'], publicKey: ['verify'] } as core.ProviderKeyPairUsage;

  constructor(private readonly container: Crypto) {
    super();
  }

  override async onGenerateKey(algorithm: RequestedAlgorithm): Promise<CryptoKeyPair> {
    const { privateKey, publicKey } = generateEc(this.container, '00');
    return {
      privateKey: new EcCryptoKey(privateKey, algorithm),
      publicKey: new EcCryptoKey(publicKey, algorithm),
    };
  }

  override async onImportKey(
    _format: KeyFormat,
    data: ArrayBuffer,
    algorithm: RequestedAlgorithm,
    _extractable: boolean,
    usages: KeyUsage[],
  ): Promise<CryptoKey> {
    const { session, templateBuilder } = this.container;
    const { algorithm: curve, subjectPublicKey } = pkijs.PublicKeyInfo.fromBER(data);
    const point = new OctetString({ valueHex: subjectPublicKey.valueBlock.valueHexView });
    const object = session.create({
      ...templateBuilder.build({ action: 'import', type: 'public', attributes: { id: GUID(), usages } }),
      keyType: KeyType.EC,
      paramsEC: new Uint8Array((curve.algorithmParams as ObjectIdentifier).toBER()),
      pointEC: new Uint8Array(point.toBER()),
    });
    return new EcCryptoKey(object, algorithm, usages);
  }

  override async onExportKey(_format: KeyFormat, key: CryptoKey): Promise<ArrayBuffer> {
    return new Uint8Array(key.key.getAttribute('publicKeyInfo')).buffer;
  }
}

const ECDSA = { name: 'ECDSA', token: true, label: '', sensitive: false };
let container: Crypto;

beforeAll(() => {
  container = openContainer(makeToken(createCryptoki(join(homedir(), 'some.so'))));
  container.login(PIN);
  container.subtle.providers.set(new PublicKeyProvider(container));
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
  const { privateKey, publicKey } = await subtle.generateKey({ name: 'ECDSA' }, false, ['sign', 'verify']);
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
  certificate.subjectPublicKeyInfo = pkijs.PublicKeyInfo.fromBER(publicKey.getAttribute('publicKeyInfo'));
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

it('keeps a certificate for the session until it is stored', async () => {
  const { certStorage } = container;
  const { certificate } = await issue({ subject: [['CN', 'Passing']] });
  const pem = toPem(Buffer.from(toDer(certificate)).toString('base64'));
  const imported = await certStorage.importCert('pem', pem, { name: 'ECDSA', label: 'Mine' }, ['verify']);
  expect([imported.label, await certStorage.hasItem(imported)]).toEqual(['Mine', false]);
  const id = await certStorage.setItem(imported);
  // No key of the token belongs to it, so the one inside serves.
  expect((await certStorage.getItem(id)).publicKey?.algorithm).toMatchObject({
    namedCurve: 'P-256',
    token: false,
  });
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
