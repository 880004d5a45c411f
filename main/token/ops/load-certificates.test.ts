import { setTimeout as delay } from 'node:timers/promises';
import * as asn1js from 'asn1js';
import * as pkijs from 'pkijs';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { KeyTypeStr, UserType } from '../../../common/enums';
import { CKA, CKR, KeyType, ObjectClass } from '../../../platform/cryptoki/constants';
import type { Handle } from '../../../platform/cryptoki/types';
import { startCpuClock } from '../../../testbed/harness/cpu-clock';
import { FailingLibrary } from '../../../testbed/harness/failing-library';
import {
  initializeToken,
  loadToken,
  makeToken,
  openModule,
  PIN,
  softHsm,
  softwareLibrary,
} from '../../../testbed/harness/tokens';
import { type CertificateRequest, issue, toDer } from '../../../testbed/world/certificates';
import { Certificate } from '../../pki/certificate';
import type { BaseToken } from '../base-token';
import { tokenHooks } from '../token-hooks';
import { X509Cache } from '../x509-cache';
import { certify, makeCertified, makeKeys, store, watchReads } from './certificates.fixture';
import { looseCard, silentCard } from './import.fixture';

const LIBRARIES = [
  { library: 'the software key store', load: () => softwareLibrary() },
  { library: 'SoftHSM', load: softHsm },
];

const thumbprints = async (token: BaseToken) =>
  [...(await token.loadCertificates()).values()].map((cert) => cert.thumbprintSha256);
const thumbprint = (der: Uint8Array<ArrayBuffer>) =>
  Certificate.convert(pkijs.Certificate.fromBER(der)).thumbprintSha256;

/** A library, and how many certificate values were read from its tokens. */
function countValueReads() {
  const reads = { count: 0 };
  const lib = watchReads(softwareLibrary(), (_object, types) => {
    if (types.includes(CKA.VALUE)) reads.count++;
  });
  return { lib, reads };
}

/** The token as the next start of the program finds it. */
const restart = (token: BaseToken) => loadToken(token.module!, token.slot);

beforeEach(() => X509Cache.getInstance().removeAll());
afterEach(() => {
  vi.restoreAllMocks();
});

describe.each([
  ...LIBRARIES.flatMap((row) => [
    { ...row, keyType: KeyTypeStr.RSA, keySize: '2048' },
    { ...row, keyType: KeyTypeStr.ECDSA, keySize: '256' },
  ]),
  {
    library: 'a card that is strict about attributes',
    load: looseCard,
    keyType: KeyTypeStr.RSA,
    keySize: '2048',
  },
  {
    library: 'a card that is strict about attributes',
    load: looseCard,
    keyType: KeyTypeStr.ECDSA,
    keySize: '256',
  },
  {
    library: 'a card that withholds everything over one attribute',
    load: silentCard,
    keyType: KeyTypeStr.ECDSA,
    keySize: '256',
  },
  { ...LIBRARIES[0]!, keyType: KeyTypeStr.ML_DSA, keySize: 'ML-DSA-65' },
  { ...LIBRARIES[0]!, keyType: KeyTypeStr.SLH_DSA, keySize: 'SLH-DSA-SHA2-128f' },
])('a certificate of $library with a key of type $keyType', ({ load, keyType, keySize }) => {
  it('has its public key always and its private key while the user is logged in', async () => {
    const token = await makeToken(load());
    // Another pair of the same kind comes first in the listing.
    await makeKeys(token, keyType, keySize, 'aa');
    await makeCertified(token, keyType, keySize, 'bb');
    const linked = {
      privateKey: true,
      privateKeyId: expect.stringMatching(/^private-.*-bb$/),
      publicKeyId: expect.stringMatching(/^public-.*-bb$/),
      ...{ canSign: true, canDecrypt: true, canVerify: true, canEncrypt: true, canDelete: true },
    };
    const unlinked = { privateKey: false, privateKeyId: '', canSign: false, canDecrypt: false };
    const list = async () => [...(await token.loadCertificates()).values()];
    expect(await list()).toMatchObject([linked]);
    await token.logout();
    expect(await list()).toMatchObject([{ ...linked, ...unlinked }]);
    await token.login(UserType.USER, PIN);
    expect(await list()).toMatchObject([linked]);
    expect([...token.certificates.values()]).toEqual(await list());
  });
});

describe('A listing', () => {
  it.each([
    [KeyTypeStr.RSA, '2048'],
    [KeyTypeStr.ECDSA, '256'],
  ])('asks a card once for each %s key', async (keyType, keySize) => {
    let reads = 0;
    const token = await makeToken(watchReads(softwareLibrary(), () => reads++));
    await makeKeys(token, keyType, keySize);
    reads = 0;
    expect((await token.crypto!.keyStorage.keymap()).size).toBe(2);
    expect(reads).toBe(2);
  });

  it('survives objects that are damaged, unreadable or of no use', async () => {
    let unreadable: Handle | undefined;
    const lib = watchReads(softwareLibrary(), (object, types) => {
      if (unreadable?.equals(object) && types.includes(CKA.VALUE)) throw new Error('unreadable');
    });
    const token = await makeToken(lib);
    const { session } = token.crypto!;
    const { spki, der } = await makeCertified(token);
    unreadable = store(token, der, 'd0').handle;
    session.create({
      class: ObjectClass.CERTIFICATE,
      certType: 0,
      token: true,
      id: Buffer.from('d1', 'hex'),
      subject: Buffer.from('3000', 'hex'),
      value: Buffer.from('no certificate'),
    });
    session.create({
      class: ObjectClass.DATA,
      token: true,
      label: 'X509 Request',
      objectId: Buffer.from('d2', 'hex'),
      value: Buffer.from('a request'),
    });
    const ed25519 = new pkijs.PublicKeyInfo({
      algorithm: new pkijs.AlgorithmIdentifier({ algorithmId: '1.3.101.112' }),
      subjectPublicKey: new asn1js.BitString({ valueHex: new Uint8Array(32) }),
    });
    store(token, await certify(ed25519), 'd3');
    const last = await certify(spki, { serial: 9 });
    store(token, last, 'd4');
    expect(await thumbprints(token)).toEqual([thumbprint(der), thumbprint(last)]);
    expect([...token.certificates.values()].map(({ index }) => index)).toEqual([0, 4]);
  });

  it('is whole although any one of its calls fails', async () => {
    const failing = new FailingLibrary();
    const token = await makeToken(failing.cover(softwareLibrary()));
    await makeCertified(token);
    for (let call = 1; ; call++) {
      failing.failed = '';
      failing.fault = { call, code: CKR.GENERAL_ERROR };
      const [certificate] = (await token.loadCertificates()).values();
      expect(certificate, `${failing.failed}, call ${call}`).toMatchObject({ canSign: true });
      if (!failing.failed) break;
    }
  });

  it('forgets what has left the token', async () => {
    const token = await makeToken();
    const { object } = await makeCertified(token);
    expect(await thumbprints(token)).toHaveLength(1);
    token.crypto!.session.destroy(object);
    expect(await thumbprints(token)).toEqual([]);
    expect(token.certificates.size).toBe(0);
  });

  it('leaves in place what only a later one has seen', async () => {
    const token = await makeToken();
    const { spki } = await makeCertified(token);
    let later: Promise<unknown> | undefined;
    vi.spyOn(token, 'getCertAttributes').mockImplementationOnce(async () => {
      store(token, await certify(spki, { serial: 2 }));
      later = token.loadCertificates();
      // The later one has to wait, so nobody can wait for it here.
      await Promise.race([later, delay(200)]);
      return undefined;
    });
    await token.loadCertificates();
    await later;
    expect(token.certificates.size).toBe(2);
  });

  it('opens the session that the token has not got yet', async () => {
    const module = openModule(softwareLibrary());
    const token = await loadToken(module, 0);
    initializeToken(module, 'Now in use');
    expect((await token.loadCertificates()).size).toBe(0);
    expect([token.tokenInfo.label, token.crypto!.session.state]).toEqual(['Now in use', 2]);
  });

  it('is empty and throws nothing for a token without container or session', async () => {
    const token = await makeToken();
    await makeCertified(token);
    vi.spyOn(token.crypto!.certStorage, 'keys').mockRejectedValue(new Error('device removed'));
    expect((await token.loadCertificates()).size).toBe(0);
    token.release();
    expect((await token.loadCertificates()).size).toBe(0);
  });

  it('shows two hundred certificates within a second, and reads them once', { retry: 2 }, async () => {
    const { lib, reads } = countValueReads();
    const token = await makeToken(lib);
    const { spki } = await makeKeys(token, KeyTypeStr.ECDSA, '256');
    for (let serial = 1; serial <= 200; serial++) {
      const certificate = Buffer.from(await certify(spki, { serial })).toString('base64');
      await token.importX509Cert(token.crypto!.session, Buffer.of(serial), certificate);
    }
    reads.count = 0;
    const usedMs = startCpuClock();
    expect((await token.loadCertificates()).size).toBe(200);
    expect(usedMs()).toBeLessThan(1000);
    expect(reads.count).toBe(200);
    await token.loadCertificates();
    const later = await restart(token);
    expect((await later.loadCertificates()).size).toBe(200);
    expect(reads.count).toBe(200);
  });
});

describe('A certificate that took the place of another one is shown with its own contents', () => {
  const selfSigned = async () => toDer((await issue({ subject: [['CN', 'Self']] })).certificate);

  it.each([
    {
      name: 'a renewal for the same key',
      make: async (spki: pkijs.PublicKeyInfo) => [await certify(spki), await certify(spki)],
    },
    {
      name: 'a self-signed one that repeats the serial number',
      make: async () => [await selfSigned(), await selfSigned()],
    },
    {
      name: 'one of another authority that repeats the serial number',
      make: async (spki: pkijs.PublicKeyInfo) => {
        const issuer = await issue({ subject: [['CN', 'Other authority']], isCA: true });
        return [await certify(spki, { serial: 5 }), await certify(spki, { serial: 5, issuer })];
      },
    },
  ])('after a restart: $name', async ({ make }) => {
    const token = await makeToken();
    const { spki } = await makeKeys(token, KeyTypeStr.ECDSA, '256');
    const [old, der] = await make(spki);
    const object = store(token, old!);
    expect(await thumbprints(token)).toEqual([thumbprint(old!)]);

    token.crypto!.session.destroy(object);
    store(token, der!);
    expect(await thumbprints(await restart(token))).toEqual([thumbprint(der!)]);
  });

  it('where the library gave it the handle of the old one', async () => {
    const token = await makeToken();
    const { spki, der, object } = await makeCertified(token);
    const [old] = (await token.loadCertificates()).values();
    token.crypto!.session.destroy(object);
    const renewal = await certify(spki, { serial: 2 });
    store(token, renewal);
    const [id] = await token.crypto!.certStorage.keys();
    token.certificates.set(id!, old!);
    expect(await thumbprints(token)).toEqual([thumbprint(renewal)]);
    expect(thumbprint(der)).not.toBe(thumbprint(renewal));
  });

  it('where two of one CKA_ID lie side by side', async () => {
    const token = await makeToken();
    const { spki, der } = await makeCertified(token);
    const renewal = await certify(spki, { serial: 2 });
    store(token, renewal);
    const both = [thumbprint(der), thumbprint(renewal)];
    expect(await thumbprints(token)).toEqual(both);
    expect(await thumbprints(await restart(token))).toEqual(both);
  });
});

it("never takes a YubiKey's certificates from the file cache, and leaves out its attestation", async () => {
  const { lib, reads } = countValueReads();
  const token = await makeToken(lib, { id: 'YUBIKEY' });
  await token.crypto!.login(PIN);
  token.loginUser = UserType.USER;
  const { spki } = await makeKeys(token, KeyTypeStr.ECDSA, '256');
  const der = await certify(spki);
  store(token, der, '01');
  store(token, der, '19');
  reads.count = 0;
  expect(await thumbprints(token)).toEqual([thumbprint(der)]);
  expect(await thumbprints(await restart(token))).toEqual([thumbprint(der)]);
  expect(reads.count).toBe(2);
});

describe('The key of a certificate', () => {
  it.each(LIBRARIES)('is found under another CKA_ID on $library', async ({ load }) => {
    const token = await makeToken(load());
    const rsa = await makeKeys(token, KeyTypeStr.RSA, '2048', 'aa');
    const ec = await makeKeys(token, KeyTypeStr.ECDSA, '256', 'bb');
    for (const { spki } of [rsa, ec]) store(token, await certify(spki), '99');
    const found = [...(await token.loadCertificates()).values()].map(({ privateKeyId, publicKeyId }) => [
      token.extractKeyId(privateKeyId),
      token.extractKeyId(publicKeyId),
    ]);
    expect(found).toEqual([
      ['aa', 'aa'],
      ['bb', 'bb'],
    ]);
  });

  it('is found where the token keeps the modulus with a sign byte', async () => {
    const token = await makeToken(softHsm());
    const { spki, publicKey } = await makeKeys(token, KeyTypeStr.RSA, '2048');
    const { modulus, publicExponent } = publicKey.getAttributes(['modulus', 'publicExponent']);
    token.crypto!.session.destroy(publicKey);
    token.crypto!.session.create({
      class: ObjectClass.PUBLIC_KEY,
      keyType: KeyType.RSA,
      token: true,
      id: Buffer.from('aa', 'hex'),
      modulus: Buffer.concat([Buffer.of(0), modulus]),
      publicExponent,
    });
    store(token, await certify(spki));
    const [cert] = (await token.loadCertificates()).values();
    expect(cert).toMatchObject({ canSign: true, publicKeyId: expect.stringMatching(/-aa$/) });
  });

  it('is not guessed where two pairs share a CKA_ID and the private keys show no point', async () => {
    const token = await makeToken(softHsm());
    const pairs = [await makeCertified(token), await makeCertified(token)];
    const certs = [...(await token.loadCertificates()).values()];
    expect(certs.map(({ privateKeyId }) => privateKeyId)).toEqual(['', '']);
    const handles = certs.map(({ publicKeyId }) => publicKeyId.split('-')[1]);
    expect(handles).toEqual(pairs.map(({ publicKey }) => publicKey.handle.toString('hex')));
  });
});

describe('What a certificate allows its keys', () => {
  const keyUsage = (bits: number) =>
    new pkijs.Extension({
      extnID: '2.5.29.15',
      extnValue: new asn1js.BitString({ valueHex: Uint8Array.of(bits) }).toBER(),
    });

  it.each<{ name: string; request: Partial<CertificateRequest>; signing: boolean; encryption: boolean }>([
    { name: 'digitalSignature', request: { extensions: [keyUsage(0x80)] }, signing: true, encryption: false },
    { name: 'keyAgreement', request: { extensions: [keyUsage(0x08)] }, signing: false, encryption: true },
    { name: 'e-mail', request: { purposes: ['1.3.6.1.5.5.7.3.4'] }, signing: true, encryption: true },
    { name: 'code signing', request: { purposes: ['1.3.6.1.5.5.7.3.3'] }, signing: true, encryption: false },
    {
      name: 'time stamping',
      request: { purposes: ['1.3.6.1.5.5.7.3.8'] },
      signing: false,
      encryption: false,
    },
  ])('$name', async ({ request, signing, encryption }) => {
    const token = await makeToken();
    const { spki } = await makeKeys(token, KeyTypeStr.ECDSA, '256');
    store(token, await certify(spki, request));
    const [cert] = (await token.loadCertificates()).values();
    expect(cert).toMatchObject({ canSign: signing, canVerify: signing });
    expect(cert).toMatchObject({ canDecrypt: encryption, canEncrypt: encryption });
  });
});

it('adds the profile and the attributes of the maker, where others know them', async () => {
  const token = await makeToken();
  const { der, object } = await makeCertified(token);
  object.setAttribute(0x80000001, Buffer.from('gültig'));
  token.getCustomAttributeTypes = () => [0x80000001, 0x80000002];
  vi.spyOn(tokenHooks, 'getIssuedCerts').mockResolvedValue([
    { thumbprintSha256: thumbprint(der), certProfileId: 'p1' },
  ]);
  vi.spyOn(tokenHooks, 'getProfiles').mockResolvedValue([{ id: 'p1', instructions: ['Read this'] }]);
  const [cert] = (await token.loadCertificates()).values();
  expect(cert).toMatchObject({ profileId: 'p1', hasInstruction: true });
  expect(cert!.certAttributes).toEqual({ [0x80000001]: 'gültig' });

  vi.spyOn(tokenHooks, 'getProfiles').mockRejectedValue(new Error('no cache'));
  expect(await thumbprints(token)).toEqual([thumbprint(der)]);
  expect(await token.findCertBySerial(cert!.serial)).toBe(cert);
  expect(await token.findCertByThumbprint('00')).toBeUndefined();
});
