import { describe, expect, it } from 'vitest';
import { KeyTypeStr } from './enums';
import {
  convertSDKKeyTypeToKeyTypeStr,
  getKeyTypeStrFromOid,
  getSignFormatFromKeyType,
  isCertIssuanceSupported,
  isPQCProfile,
} from './key-family';

const NIST = '2.16.840.1.101.3.4.3';

it.each([
  { name: 'an RSA key', oid: '1.2.840.113549.1.1.1', family: KeyTypeStr.RSA },
  { name: 'a key bound to RSASSA-PSS', oid: '1.2.840.113549.1.1.10', family: KeyTypeStr.UNKNOWN },
  { name: 'an EC key', oid: '1.2.840.10045.2.1', family: KeyTypeStr.ECDSA },
  { name: 'ML-DSA-87', oid: `${NIST}.19`, family: KeyTypeStr.ML_DSA },
  { name: 'the last SLH-DSA set', oid: `${NIST}.31`, family: KeyTypeStr.SLH_DSA },
  { name: 'ML-DSA with a pre-hash', oid: `${NIST}.32`, family: KeyTypeStr.UNKNOWN },
  { name: 'no OID', oid: '', family: KeyTypeStr.UNKNOWN },
])('the family of $name is $family', ({ oid, family }) => {
  expect(getKeyTypeStrFromOid(oid)).toBe(family);
});

it('turns names of the local API into families, and families into signing formats', () => {
  expect(convertSDKKeyTypeToKeyTypeStr('RSASSA-PKCS1-v1_5')).toBe(KeyTypeStr.RSA);
  expect(convertSDKKeyTypeToKeyTypeStr('ecdsa')).toBe(KeyTypeStr.UNKNOWN);
  expect(getSignFormatFromKeyType(KeyTypeStr.RSA)).toBe('RSASSA-PKCS1-v1_5');
  expect(getSignFormatFromKeyType(KeyTypeStr.RSA, true)).toBe('RSASSA-PSS');
  expect(() => getSignFormatFromKeyType(KeyTypeStr.DSA)).toThrow('Unsupported key type: DSA');
});

describe('a profile', () => {
  const rsa = { subjectPublicKeyInfo: { algorithm: { oid: '1.2.840.113549.1.1.1' } } };
  const signedWith = (name: string) => ({ x509: { ...rsa, signature: { name } } });
  const mldsaKey = { x509: { subjectPublicKeyInfo: { algorithm: { oid: `${NIST}.18` } } } };

  it('is post-quantum by its key or by its signature', () => {
    expect(isPQCProfile(signedWith('sha256WithRSAEncryption'))).toBe(false);
    expect(isPQCProfile(signedWith('ml_dsa_65'))).toBe(true);
    expect(isPQCProfile(signedWith('HASH-ML-DSA-SHA512'))).toBe(true);
    expect(isPQCProfile(mldsaKey)).toBe(true);
    expect(isPQCProfile(undefined)).toBe(false);
  });

  it('cannot be served when it is post-quantum and macOS is its only key store', () => {
    expect(isCertIssuanceSupported(true, mldsaKey, ['OSKS'])).toBe(false);
    expect(isCertIssuanceSupported(true, mldsaKey, ['MACOS'])).toBe(false);
    expect(isCertIssuanceSupported(true, mldsaKey, ['OSKS', 'HVSWKS'])).toBe(true);
    expect(isCertIssuanceSupported(false, mldsaKey, ['OSKS'])).toBe(true);
    expect(isCertIssuanceSupported(true, signedWith('sha256WithRSAEncryption'), ['OSKS'])).toBe(true);
    expect(isCertIssuanceSupported(true)).toBe(true);
  });
});
