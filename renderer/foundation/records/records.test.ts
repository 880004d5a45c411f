import { describe, expect, it, vi } from 'vitest';
import { KeyTypeStr, UserType } from '../../../common/enums';
import type { TokenMechanism, TokenRecord } from '../../../common/token';
import { UserInfo } from '../../../common/user-info';
import { exampleCertificates, exampleTokens } from '../../../testbed/harness/example-state';
import { CertDto } from './cert-dto';
import { TokenDto } from './token-dto';

const [software, system, card] = exampleTokens as [TokenRecord, TokenRecord, TokenRecord];
const mechanism = (name: string, flags: number): TokenMechanism => ({
  name,
  flags,
  type: 0,
  minKeySize: 0,
  maxKeySize: 0,
});
const [ENCRYPT, DIGEST, SIGN] = [0x100, 0x400, 0x800];

describe('a token', () => {
  it.each([
    { name: 'software key store', record: software, login: true, pins: true, exportKeys: true, pie: false },
    {
      name: 'software key store without PINs',
      record: { ...software, status: 'UNINITIALIZED' as const },
      login: false,
      pins: false,
      exportKeys: true,
      pie: false,
    },
    { name: "system's key store", record: system, login: false, pins: false, exportKeys: true, pie: false },
    { name: 'card', record: card, login: true, pins: true, exportKeys: false, pie: true },
  ])('offers what the $name can do', ({ record, login, pins, exportKeys, pie }) => {
    const token = new TokenDto(record);
    expect(token.loginEnabled()).toBe(login);
    expect(token.allowChangePIN()).toBe(pins);
    expect(token.allowResetPIN()).toBe(pins);
    expect(token.canExportPrivKey()).toBe(exportKeys);
    expect(token.showPieChart()).toBe(pie);
  });

  it('counts as logged in for the administrator too, whose number is 0', () => {
    expect(new TokenDto({ ...software, loginUser: UserType.SO }).isLoggedIn()).toBe(true);
    expect(new TokenDto(software).isLoggedIn()).toBe(false);
  });

  it('lists algorithms in the order of its mechanisms, each family once', () => {
    const token = new TokenDto(software);
    expect(token.getAvailableHashAlgo()).toEqual([
      'SHA1',
      'SHA256',
      'SHA384',
      'SHA512',
      'SHA3_256',
      'SHA3_384',
      'SHA3_512',
    ]);
    expect(token.getAvailableSignAlgo(KeyTypeStr.RSA)).toEqual(['RSAPKCS', 'RSAPSS']);
    expect(token.getAvailableSignAlgo(KeyTypeStr.ECDSA)).toEqual(['ECDSA']);
    expect(token.getAvailableSignAlgo(KeyTypeStr.ML_DSA).slice(0, 2)).toEqual([
      'ML-DSA',
      'HASH-ML-DSA-SHA224',
    ]);
    expect(token.getAvailableSignAlgo(KeyTypeStr.SLH_DSA)).toContain('HASH-SLH-DSA-SHA3-256');
    expect(token.getAvailableSignAlgo(KeyTypeStr.SLH_DSA, true)).toEqual([
      'SLH-DSA',
      'HASH-SLH-DSA-SHA256',
      'HASH-SLH-DSA-SHAKE128',
    ]);
    expect(token.getAvailableKeyTypeInfos().map(({ keyType }) => keyType)).toEqual([
      'RSA',
      'ML-DSA',
      'SLH-DSA',
      'ECDSA',
    ]);
  });

  it('takes a mechanism only for what its flags allow', () => {
    const token = new TokenDto({
      ...software,
      mechanism: [
        mechanism('RSA_PKCS', SIGN),
        mechanism('RSA_PKCS_OAEP', ENCRYPT),
        mechanism('SHA256', SIGN),
      ],
    });
    expect(token.getAvailableEncryptionAlgo(KeyTypeStr.RSA)).toEqual(['RSA_PKCS_OAEP']);
    expect(token.getAvailableHashAlgo()).toEqual([]);
    expect(token.getAvailableKeyTypeInfo(KeyTypeStr.RSA)).toBeNull();
    const digests = [mechanism('SHA256', DIGEST)];
    expect(new TokenDto({ ...software, mechanism: digests }).getAvailableSignAlgo(KeyTypeStr.RSA)).toEqual(
      [],
    );
  });

  it.each([
    ['SHA256', 'RSAPKCS', true, 'sha256WithRsaEncryption'],
    ['SHA3_256', 'RSAPKCS', false, 'sha3_256WithRsaEncryption'],
    ['SHA3_256', 'RSAPSS', true, 'sha3_256WithRSASSAPSS'],
    ['SHA3_256', 'RSAPSS', false, ''],
    ['SHA3_512', 'ECDSA', false, 'ecdsaWithSha3_512'],
    ['SHA3_224', 'ML-DSA', false, 'HASH-ML-DSA-SHA3-224'],
    ['', 'SLH-DSA', false, 'SLH-DSA'],
    ['MD5', 'ECDSA', false, ''],
  ])('names %s with %s', (digest, family, withSha3, name) => {
    expect(new TokenDto(software).getSignAlgoName(digest, family, withSha3)).toBe(name);
  });
});

it('gives every value of a certificate name, in the order of the certificate', () => {
  const cert = new CertDto(exampleCertificates[0]!);
  expect(cert.getCn()).toBe('Alice Example');
  expect(cert.getSubjectStr()).toBe('C=CH, O=Halvern Example, OU=Research, OU=Team & Co, CN=Alice Example');
  expect(new CertDto({ ...exampleCertificates[0]!, subject: '[]' }).getCn()).toBe('');
});

it('looks a value up in the record of the user, then among his further attributes', () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const user = UserInfo.cast({
    email: '',
    name: 'Alice',
    attributeMap: { email: ['a@example.org'], name: 'no' },
  });
  expect(user.getValue('name')).toBe('Alice');
  expect(user.getValue('email')).toEqual(['a@example.org']);
  for (const key of ['', 'attributeMap', 'endDate', 'cache', 'getValue', 'toString']) {
    expect(user.getValue(key)).toBeUndefined();
  }
  vi.restoreAllMocks();
});
