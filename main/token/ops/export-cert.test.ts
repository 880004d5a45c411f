import { execFileSync } from 'node:child_process';
import { X509Certificate } from 'node:crypto';
import { describe, expect, it, vi } from 'vitest';
import { KeyTypeStr } from '../../../common/enums';
import { checkedPublicKey } from '../../../testbed/harness/openssl-key';
import { makeToken, softHsm, softwareLibrary } from '../../../testbed/harness/tokens';
import { toDer } from '../../../testbed/world/certificates';
import { toDer as encode } from '../../pkcs11/keys/der';
import { MLDSAPrivateKey } from '../../pkcs11/keys/ml-dsa-keys';
import { connectGlckContainers } from '../../pki/glck-containers';
import { PKCS12 } from '../../pki/pkcs12';
import { watchLog } from '../log.fixture';
import { EXPORTABLE, getAuthority, makeCertified, watchReads } from './certificates.fixture';

const PASSWORD = 'export-1234';

/** What openssl makes of the file, read as text. */
const openssl = (file: string, ...args: string[]) =>
  execFileSync('openssl', args, { input: Buffer.from(file, 'base64'), encoding: 'utf8' });

const certificatesIn = (text: string) =>
  (text.match(/-----BEGIN CERTIFICATE-----[^-]+-----END CERTIFICATE-----/g) ?? []).map((pem) =>
    new X509Certificate(pem).raw.toString('base64'),
  );

const base64 = (bytes: Uint8Array) => Buffer.from(bytes).toString('base64');

const getAuthorityPem = async () => base64(toDer((await getAuthority()).certificate));

describe.each([
  { name: 'RSA key of the software key store', load: softwareLibrary, keyType: KeyTypeStr.RSA, size: '2048' },
  { name: 'EC key of the software key store', load: softwareLibrary, keyType: KeyTypeStr.ECDSA, size: '384' },
  { name: 'RSA key of SoftHSM', load: softHsm, keyType: KeyTypeStr.RSA, size: '2048' },
  { name: 'EC key of SoftHSM', load: softHsm, keyType: KeyTypeStr.ECDSA, size: '256' },
])('The certificate of an $name', ({ load, keyType, size }) => {
  it('leaves the token in files that openssl reads, its authority behind it', async () => {
    const token = await makeToken(load());
    const { der, spki } = await makeCertified(token, keyType, size, 'c0ffee', EXPORTABLE);
    const pem = await getAuthorityPem();
    const both = [base64(der), pem];
    const read = async (format: string, encAlgo?: string) => {
      const result = await token.exportCert({
        format,
        datab64: base64(der),
        passwd: PASSWORD,
        authorities: [pem],
        encAlgo,
      });
      expect(result).toMatchObject({ success: true, error: '' });
      return result.exported;
    };
    const text = Buffer.from(await read('X509'), 'base64').toString();
    expect(certificatesIn(text)).toEqual(both);
    expect(openssl(await read('X509'), 'x509', '-noout', '-subject')).toContain('Alice');
    const bundle = openssl(await read('PKCS7'), 'pkcs7', '-inform', 'DER', '-print_certs');
    expect(certificatesIn(bundle)).toEqual(both);

    for (const [encAlgo, cipher] of [
      [undefined, 'AES-256-CBC'],
      ['DES-EDE3-CBC', 'pbeWithSHA1And3-KeyTripleDES-CBC'],
    ]) {
      const file = await read('PKCS12', encAlgo);
      const contents = openssl(file, 'pkcs12', '-nodes', '-passin', `pass:${PASSWORD}`);
      expect(certificatesIn(contents)).toEqual(both);
      const [key] = /-----BEGIN PRIVATE KEY-----[^-]+/.exec(contents)!;
      const publicKey = checkedPublicKey(key.replace(/-----.*-----|\s/g, ''));
      expect(publicKey.equals(encode(spki.toSchema()))).toBe(true);
      const info = ['pkcs12', '-info', '-noout', '-passin', `pass:${PASSWORD}`];
      const described = execFileSync('sh', ['-c', 'openssl "$@" 2>&1', 'sh', ...info], {
        input: Buffer.from(file, 'base64'),
        encoding: 'utf8',
      });
      expect(described).toContain(cipher);
    }
  });

  it('stays there with a key that the token keeps to itself', async () => {
    const token = await makeToken(load());
    const { der } = await makeCertified(token, keyType, size);
    expect(await token.exportCert({ format: 'PKCS12', datab64: base64(der), passwd: PASSWORD })).toEqual({
      success: false,
      error: 'Failed to export, operation cancelled or private key is set as non-exportable.',
      exported: '',
    });
  });
});

describe('A post-quantum key', () => {
  it.each([
    { keyType: KeyTypeStr.ML_DSA, size: 'ML-DSA-65' },
    { keyType: KeyTypeStr.SLH_DSA, size: 'SLH-DSA-SHA2-128f' },
  ])('of type $keyType leaves in a PKCS#12 file, never in a GLCK container', async ({ keyType, size }) => {
    const token = await makeToken();
    const { der, privateKey } = await makeCertified(token, keyType, size, 'c0ffee', EXPORTABLE);
    const { exported } = await token.exportCert({ format: 'PKCS12', datab64: base64(der), passwd: PASSWORD });
    const { certs, pkcs8 } = await PKCS12.parse(exported, PASSWORD);
    expect(certs.map(({ pem }) => pem)).toEqual([base64(der)]);
    expect(Buffer.from(pkcs8, 'base64').includes(privateKey.getAttribute('value'))).toBe(true);

    connectGlckContainers({ read: vi.fn(), write: async () => 'container' });
    expect(await token.exportCert({ format: 'GLCK', datab64: base64(der), passwd: PASSWORD })).toEqual({
      success: false,
      error: 'Failed to export the given cert',
      exported: '',
    });
  });

  it('of type ML-DSA leaves as its seed where the token gives no more', async () => {
    const withheld = new Set<number>();
    const lib = watchReads(softwareLibrary(), (_object, types) => {
      if (types.length === 1 && withheld.has(types[0]!)) throw new Error('withheld');
    });
    const token = await makeToken(lib);
    const made = await makeCertified(token, KeyTypeStr.ML_DSA, 'ML-DSA-44', 'c0ffee', EXPORTABLE);
    const seed = made.privateKey.getAttribute('seed');
    withheld.add(0x11);
    const { exported } = await token.exportCert({
      format: 'PKCS12',
      datab64: base64(made.der),
      passwd: PASSWORD,
    });
    const { pkcs8 } = await PKCS12.parse(exported, PASSWORD);
    const oid = '2.16.840.1.101.3.4.3.17';
    expect(pkcs8).toBe(MLDSAPrivateKey.buildPKCS8(undefined, oid, seed));

    withheld.add(0x637);
    const refused = await token.exportCert({ format: 'PKCS12', datab64: base64(made.der), passwd: PASSWORD });
    expect(refused).toEqual({ success: false, error: 'Failed to find private key', exported: '' });
  });
});

describe('An export', () => {
  const lines = watchLog();

  it('hands certificate, key and authorities to the writer of GLCK containers, and none of it to the log', async () => {
    const token = await makeToken();
    const { der, privateKey } = await makeCertified(token, KeyTypeStr.ECDSA, '256', 'c0ffee', EXPORTABLE);
    const pem = await getAuthorityPem();
    const written: unknown[] = [];
    const write = async (...items: unknown[]) => {
      written.push(items);
      return 'container';
    };
    connectGlckContainers({ read: vi.fn(), write });
    lines.length = 0;
    const result = await token.exportCert({
      format: 'GLCK',
      datab64: base64(der),
      passwd: PASSWORD,
      authorities: [pem],
    });
    expect(result).toEqual({ success: true, error: '', exported: 'container' });
    const [[items, ...rest]] = written as [[{ privateKey: string }, string, string]];
    expect(items).toMatchObject({ certificate: base64(der), certificateChain: [pem] });
    expect(rest).toEqual([PASSWORD, 'AES-256-CBC']);
    const key = Buffer.from(items.privateKey, 'base64');
    const value = privateKey.getAttribute('value');
    expect(key.includes(value)).toBe(true);
    const log = lines.join('\n');
    expect(log).toContain('exportCert()');
    for (const secret of [PASSWORD, items.privateKey, value.toString('hex')])
      expect(log).not.toContain(secret);
  });

  it.each([
    { name: 'nobody is logged in', format: 'PKCS12', error: 'No active login session.' },
    { name: 'the format is unknown', format: 'JKS', error: 'Failed to export the given cert' },
  ])('fails where $name', async ({ format, error }) => {
    const token = await makeToken();
    const { der } = await makeCertified(token, KeyTypeStr.ECDSA, '256', 'c0ffee', EXPORTABLE);
    await token.logout();
    expect(await token.exportCert({ format, datab64: base64(der), passwd: PASSWORD })).toEqual({
      success: false,
      error,
      exported: '',
    });
  });
});
