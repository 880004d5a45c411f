import { execFileSync } from 'node:child_process';
import { fromBER } from 'asn1js';
import * as pkijs from 'pkijs';
import { describe, expect, it } from 'vitest';
import { PbeCryptoEngine } from './pbe-engine';
import { makePKCS12B2Key } from './pbe-functions';

const engine = new PbeCryptoEngine();
const bytes = (text: string) => new Uint8Array(Buffer.from(text)).buffer;

describe('a key protected by openssl', () => {
  const pem = execFileSync(
    'openssl',
    ['genpkey', '-algorithm', 'EC', '-pkeyopt', 'ec_paramgen_curve:P-256'],
    {
      stdio: ['ignore', 'pipe', 'ignore'],
    },
  );
  const openssl = (...options: string[]) => {
    const providers = ['-provider', 'legacy', '-provider', 'default'];
    return execFileSync('openssl', ['pkcs8', '-topk8', '-outform', 'DER', ...providers, ...options], {
      input: pem,
    });
  };
  const decrypt = (...options: string[]) => {
    const der = new Uint8Array(openssl('-passout', 'pass:secret', ...options));
    const bag = new pkijs.PKCS8ShroudedKeyBag({ schema: fromBER(der).result });
    const encryptedContentInfo = new pkijs.EncryptedContentInfo({
      contentEncryptionAlgorithm: bag.encryptionAlgorithm,
      encryptedContent: bag.encryptedData,
    });
    return engine.decryptEncryptedContentInfo({ password: bytes('secret'), encryptedContentInfo });
  };

  it.each([
    {
      scheme: 'AES-128 and the default PRF, SHA-1',
      options: ['-v2', 'aes-128-cbc', '-v2prf', 'hmacWithSHA1'],
    },
    { scheme: 'AES-192 and SHA-512', options: ['-v2', 'aes-192-cbc', '-v2prf', 'hmacWithSHA512'] },
    { scheme: 'triple DES in PBES2', options: ['-v2', 'des3'] },
    { scheme: 'triple DES in PBES1', options: ['-v1', 'PBE-SHA1-3DES'] },
    { scheme: '40-bit RC2', options: ['-v1', 'PBE-SHA1-RC2-40'] },
  ])('with $scheme is decrypted', async ({ options }) => {
    const plain = openssl('-nocrypt');
    expect(Buffer.from(await decrypt(...options)).equals(plain)).toBe(true);
  });

  it.each([
    { scheme: 'PBE-SHA1-RC4-128', oid: '1.2.840.113549.1.12.1.1' },
    { scheme: 'PBE-SHA1-RC2-128', oid: '1.2.840.113549.1.12.1.5' },
    { scheme: 'PBE-MD5-DES', oid: '1.2.840.113549.1.5.3' },
  ])('with $scheme is refused by its name', async ({ scheme, oid }) => {
    await expect(decrypt('-v1', scheme)).rejects.toThrow(`Unknown "contentEncryptionAlgorithm": ${oid}`);
  });
});

it('makes what it can open, with a new salt each time', async () => {
  const encrypt = (name: string) =>
    engine.encryptEncryptedContentInfo({
      password: bytes('secret'),
      contentEncryptionAlgorithm: { name, length: 5, iv: new Uint8Array(8) },
      hmacHashAlgorithm: 'SHA-1',
      iterationCount: 3,
      contentToEncrypt: bytes('content'),
      contentType: pkijs.ContentInfo.DATA,
      pbeSchema: 'PBES1',
    });
  const made = [await encrypt('RC2-40-CBC'), await encrypt('RC2-40-CBC')];
  for (const encryptedContentInfo of made) {
    const opened = await engine.decryptEncryptedContentInfo({
      password: bytes('secret'),
      encryptedContentInfo,
    });
    expect(Buffer.from(opened).toString()).toBe('content');
  }
  const [first, second] = made.map((info) => Buffer.from(info.getEncryptedContent()).toString('hex'));
  expect(first).not.toBe(second);
  await expect(encrypt('AES-256-CBC')).rejects.toThrow('For PBES1 encryption algorithm could be only');
});

it('a MAC holds for its data and its length only', async () => {
  const stamp = {
    password: bytes('secret'),
    hashAlgorithm: 'SHA-384',
    salt: bytes('salt'),
    iterationCount: 2,
  };
  const mac = await engine.stampDataWithPassword({ ...stamp, contentToStamp: bytes('data') });
  const verify = (data: string, signatureToVerify: ArrayBuffer) =>
    engine.verifyDataStampedWithPassword({ ...stamp, contentToVerify: bytes(data), signatureToVerify });
  expect(await verify('data', mac)).toBe(true);
  expect(await verify('date', mac)).toBe(false);
  expect(await verify('data', mac.slice(1))).toBe(false);
  const md5 = { ...stamp, hashAlgorithm: 'MD5', contentToStamp: bytes('data') };
  await expect(engine.stampDataWithPassword(md5)).rejects.toThrow(
    "Incorrect 'parameters.hashAlgorithm' parameter: MD5",
  );
});

it('refuses a hash that the key derivation does not know', async () => {
  const source = { password: new Uint8Array(), salt: new Uint8Array(8), iterations: 1 };
  await expect(makePKCS12B2Key('SHA-256', 256, source)).rejects.toThrow('Unsupported hashing algorithm');
});

it('fills exactly the bytes of a view', () => {
  const buffer = new Uint8Array(64);
  engine.getRandomValues(buffer.subarray(16, 48));
  expect([...buffer.subarray(0, 16), ...buffer.subarray(48)].every((byte) => byte === 0)).toBe(true);
  expect(buffer.subarray(16, 48).some((byte) => byte !== 0)).toBe(true);
});

it('names ciphers in any case and leaves other algorithms to the toolkit', () => {
  expect(engine.getOIDByAlgorithm({ name: 'aes-256-cbc' })).toBe('2.16.840.1.101.3.4.1.42');
  expect(engine.getOIDByAlgorithm({ name: 'SHA-256' })).toBe('2.16.840.1.101.3.4.2.1');
  expect(engine.getAlgorithmParameters('des-ede3-cbc', 'encrypt').algorithm).toMatchObject({
    name: 'DES-EDE3-CBC',
    length: 24,
    iv: expect.objectContaining({ length: 8 }),
  });
});
