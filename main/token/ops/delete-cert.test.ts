import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { KeyTypeStr } from '../../../common/enums';
import { PQCAlgorithms } from '../../../common/pqc-algorithms';
import { CKR } from '../../../platform/cryptoki/constants';
import { Pkcs11Error } from '../../../platform/cryptoki/error';
import { makeToken, PIN, softHsm, softwareLibrary, typePins } from '../../../testbed/harness/tokens';
import type { BaseToken } from '../base-token';
import { tokenHooks } from '../token-hooks';
import { certify, makeCertified, makeKeys, store } from './certificates.fixture';
import { joinPem, makeKeyFiles, PASSWORD, renew, writePkcs12 } from './import.fixture';
import { makeYubiKey } from './keys.fixture';

const succeeded = { success: true, error: '' };
const failed = (error: string) => ({ success: false, error });

/** Kinds and CKA_IDs of all objects on the token, such as "private-aa". */
async function contents({ crypto }: BaseToken): Promise<string[]> {
  const ids = [...(await crypto!.certStorage.keys()), ...(await crypto!.keyStorage.keys())];
  return ids.map((id) => id.replace(/-.*-/, '-')).sort();
}

const firstId = async (token: BaseToken) => [...(await token.loadCertificates()).keys()][0]!;

afterEach(() => {
  vi.restoreAllMocks();
});

describe.each([
  { name: 'the software key store', load: () => softwareLibrary() },
  { name: 'SoftHSM', load: softHsm },
])('Deleting a certificate on $name', ({ load }) => {
  it.each([
    { keyType: KeyTypeStr.RSA, keySize: '2048' },
    { keyType: KeyTypeStr.ECDSA, keySize: '256' },
  ])('takes its $keyType keys along and nothing else', async ({ keyType, keySize }) => {
    const token = await makeToken(load());
    await makeCertified(token, keyType, keySize, 'aa');
    const certId = await firstId(token);
    await makeCertified(token, keyType, keySize, 'bb');
    await makeKeys(token, keyType, keySize, 'cc');
    await token.logout();
    const asked = typePins(PIN);
    expect(await token.deleteCert(certId)).toEqual(succeeded);
    expect(asked.userTypes).toHaveLength(1);
    expect(await contents(token)).toEqual(['private-bb', 'private-cc', 'public-bb', 'public-cc', 'x509-bb']);
    expect(token.certificates.has(certId)).toBe(false);
  });

  it('keeps the keys as long as another certificate needs them, listed or not', async () => {
    const token = await makeToken(load());
    const { spki, der } = await makeCertified(token);
    const certId = await firstId(token);
    // Another program writes both after the listing.
    store(token, der, 'c0ffee');
    store(token, await certify(spki), 'dd');
    const keys = ['private-c0ffee', 'public-c0ffee'];
    expect(await token.deleteCert(certId)).toEqual(succeeded);
    expect(await contents(token)).toEqual([...keys, 'x509-c0ffee', 'x509-dd']);
    expect(await token.deleteCert(await firstId(token))).toEqual(succeeded);
    expect(await contents(token)).toHaveLength(3);
    expect(await token.deleteCert(await firstId(token))).toEqual(succeeded);
    expect(await contents(token)).toEqual([]);
  });

  it.each([
    { name: 'the earlier one', algorithm: 'P-256', isEarlierFirst: true },
    { name: 'the later one', algorithm: 'P-256', isEarlierFirst: false },
    { name: 'the later one, with an RSA key', algorithm: 'rsa:2048', isEarlierFirst: false },
  ])('spares the key that another certificate brought anew: $name', async ({ algorithm, isEarlierFirst }) => {
    const token = await makeToken(load());
    typePins(PIN);
    const files = makeKeyFiles(algorithm);
    for (const file of [files, renew(files)].map((each) => writePkcs12(each))) {
      const options = { overwriteExisting: true };
      const result = await token.importCert({
        format: 'PKCS12',
        datab64: file,
        passwd: PASSWORD,
        extractable: false,
        options,
      });
      expect(result).toMatchObject(succeeded);
    }
    const sorted = [...(await token.loadCertificates()).values()].sort(
      (a, b) => +(a.notAfter > b.notAfter) || -1,
    );
    const [first, second] = isEarlierFirst ? sorted : sorted.reverse();
    expect(await token.deleteCert(first!.id)).toEqual(succeeded);
    expect([...(await token.loadCertificates()).values()]).toMatchObject([{ id: second!.id, canSign: true }]);
    expect(await token.deleteCert(second!.id)).toEqual(succeeded);
    expect(await contents(token)).toEqual([]);
  });
});

describe('A deletion', () => {
  let token: BaseToken;
  let certId: string;

  beforeEach(async () => {
    token = await makeToken();
    await makeCertified(token);
    certId = await firstId(token);
  });

  const everything = ['private-c0ffee', 'public-c0ffee', 'x509-c0ffee'];

  it('destroys nothing when the user gives up at the PIN window', async () => {
    await token.logout();
    typePins('wrong-1234');
    expect(await token.deleteCert(certId)).toEqual(failed('User canceled the login operation.'));
    expect(await contents(token)).toContain('x509-c0ffee');
    expect(token.certificates.has(certId)).toBe(true);
  });

  it('asks for no PIN for a certificate that nobody knows', async () => {
    await token.logout();
    const asked = typePins(PIN);
    expect(await token.deleteCert('x509-00-00')).toEqual(failed('Certificate does not exist on token.'));
    expect(asked.userTypes).toEqual([]);
  });

  it('keeps the keys when the certificate cannot be destroyed', async () => {
    const error = new Pkcs11Error(CKR.DEVICE_ERROR, 'C_DestroyObject');
    vi.spyOn(token.crypto!.certStorage, 'removeItem').mockRejectedValue(error);
    expect(await token.deleteCert(certId)).toEqual(
      failed('Some problem has occurred with the token and/or slot, this maybe due to wrong PIN.'),
    );
    expect(await contents(token)).toEqual(everything);
    expect(token.certificates.has(certId)).toBe(true);
  });

  it('takes the keys of a certificate that is gone already', async () => {
    await token.crypto!.certStorage.removeItem(certId);
    expect(await token.deleteCert(certId)).toEqual(succeeded);
    expect(await contents(token)).toEqual([]);
  });

  it('spares a certificate that has taken over the id, and its keys', async () => {
    const { pem } = token.certificates.get(certId)!;
    vi.spyOn(token.crypto!.certStorage, 'getValue').mockResolvedValue(
      new Uint8Array(Buffer.from(pem, 'base64').reverse()),
    );
    expect(await token.deleteCert(certId)).toEqual(succeeded);
    expect(await contents(token)).toEqual(everything);
  });

  it('keeps the keys of a pending request', async () => {
    token.crypto!.session.create({
      class: 0,
      token: true,
      label: 'X509 Request',
      objectId: Buffer.from('c0ffee', 'hex'),
      value: Buffer.from('a request'),
    });
    expect(await token.deleteCert(certId)).toEqual(succeeded);
    expect(await contents(token)).toEqual(['private-c0ffee', 'public-c0ffee', 'request-c0ffee']);
  });

  it('keeps the keys of a certificate that names them by an algorithm unknown to the program', async () => {
    const { spki } = await makeKeys(token, KeyTypeStr.ML_DSA, 'ML-DSA-44', 'dd');
    store(token, await certify(spki), 'dd');
    spki.algorithm.algorithmId = PQCAlgorithms.HASH_MLDSA_44_SHA512.oid;
    store(token, await certify(spki), 'dd');
    const listed = [...(await token.loadCertificates()).keys()];
    expect(await token.deleteCert(listed.find((id) => id.endsWith('-dd'))!)).toEqual(succeeded);
    expect(await contents(token)).toEqual([...everything, 'private-dd', 'public-dd', 'x509-dd'].sort());
  });

  it("leaves the same key in another of a YubiKey's places, also without a certificate", async () => {
    const yubiKey = await makeYubiKey();
    typePins(PIN);
    const files = makeKeyFiles();
    const file = writePkcs12(files);
    for (let count = 0; count < 2; count++)
      await yubiKey.importCert({ format: 'PKCS12', datab64: file, passwd: PASSWORD, extractable: false });
    const [first, second] = [...(await yubiKey.loadCertificates()).keys()];
    await yubiKey.crypto!.certStorage.removeItem(second!);
    expect(await yubiKey.deleteCert(first!)).toEqual(succeeded);
    const place = yubiKey.extractKeyId(second);
    const left = [`private-${place}`, `public-${place}`];
    expect(await contents(yubiKey)).toEqual(left);
    // Put into the wrong place by mistake.
    await yubiKey.importCert({ format: 'X509', datab64: joinPem(files) });
    expect(await yubiKey.deleteCert(await firstId(yubiKey))).toEqual(succeeded);
    expect(await contents(yubiKey)).toEqual(left);
  });

  it('succeeds when a key cannot be destroyed', async () => {
    const { keyStorage } = token.crypto!;
    const removeItem = keyStorage.removeItem.bind(keyStorage);
    vi.spyOn(keyStorage, 'removeItem').mockImplementation(async (id) => {
      if (id.startsWith('private')) throw new Pkcs11Error(CKR.ACTION_PROHIBITED, 'C_DestroyObject');
      return removeItem(id);
    });
    expect(await token.deleteCert(certId)).toEqual(succeeded);
    expect(await contents(token)).toEqual(['private-c0ffee']);
  });

  it('tells others when the record has left the list, and succeeds although they fail', async () => {
    const { thumbprintSha256, spkiHash } = token.certificates.get(certId)!;
    const cleanUp = vi.spyOn(tokenHooks, 'cleanUpOnDelete').mockImplementation(async (thumbprint) => {
      expect(await token.findCertByThumbprint(thumbprint)).toBeUndefined();
      throw new Error('no notices');
    });
    expect(await token.deleteCert(certId)).toEqual(succeeded);
    expect(cleanUp).toHaveBeenCalledWith(thumbprintSha256, spkiHash, token.id);
  });
});
