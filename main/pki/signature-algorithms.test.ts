import { expect, it } from 'vitest';
import { MechanismEnum } from '../../platform/cryptoki/constants';
import {
  getDigestAlgoByOid,
  getHashCkm,
  getSignAlgoByDigestForRSA,
  getSignatureAlgoByOid,
  getSignatureAlgoOidByName,
  getSignatureAlgoType,
  getSignMechanismByName,
} from './signature-algorithms';

it.each([
  {
    name: 'SHA256WITHRSAENCRYPTION',
    mechanism: 'SHA256_RSA_PKCS',
    type: 'RSA',
    oid: '1.2.840.113549.1.1.11',
  },
  {
    name: 'sha3_512WithRsaEncryption',
    mechanism: 'SHA3_512_RSA_PKCS',
    type: 'RSA',
    oid: '2.16.840.1.101.3.4.3.16',
  },
  {
    name: 'sha224WithRSASSAPSS',
    mechanism: 'SHA224_RSA_PKCS_PSS',
    type: 'RSAPSS',
    oid: '1.2.840.113549.1.1.10',
  },
  { name: 'ecdsaWithSha3_224', mechanism: 'ECDSA_SHA3_224', type: 'ECDSA', oid: '2.16.840.1.101.3.4.3.9' },
  { name: 'RSA_PKCS', mechanism: 'RSA_PKCS', type: 'unknown' },
  { name: 'hash-ml-dsa-sha3-256', mechanism: 'HASH_ML_DSA_SHA3_256', type: 'ML-DSA' },
  { name: 'HASH-SLH-DSA', mechanism: 'HASH_SLH_DSA', type: 'SLH-DSA' },
  { name: 'ML_DSA_87', mechanism: 'ML_DSA', type: 'ML-DSA' },
  { name: 'id-slh-dsa-sha2-128s', mechanism: 'SLH_DSA', type: 'SLH-DSA' },
] as const)('$name signs with $mechanism', ({ name, mechanism, type, ...row }) => {
  const number = getSignMechanismByName(name);
  expect(MechanismEnum[number]).toBe(mechanism);
  expect(getSignatureAlgoType(number)).toBe(type);
  if ('oid' in row) expect(getSignatureAlgoOidByName(name)).toBe(row.oid);
  else expect(() => getSignatureAlgoOidByName(name)).toThrow(`Invalid Signature Algo Name ${name}`);
});

it.each(['md5WithRsaEncryption', 'RSASSAPSS', 'id-dsa-with-sha1', 'id-hash-ml-dsa-44-with-sha512', ''])(
  'refuses to sign with "%s"',
  (name) => {
    expect(() => getSignMechanismByName(name)).toThrow(`Invalid Signature Algo Name ${name}`);
    expect(() => getSignatureAlgoOidByName(name)).toThrow(`Invalid Signature Algo Name ${name}`);
  },
);

it('names the algorithms of certificates, post-quantum ones by their registered name', () => {
  expect(getSignatureAlgoByOid('1.2.840.113549.1.1.7')).toBe('RSAESOAEP');
  expect(getSignatureAlgoByOid('2.16.840.1.101.3.4.3.17')).toBe('id-ml-dsa-44');
  expect(() => getSignatureAlgoByOid('1.2.3')).toThrow('Invalid Signature Algo OID 1.2.3');
});

it('leads from the digest of PSS parameters to an RSA algorithm that a token can be asked for', () => {
  const algorithm = getSignAlgoByDigestForRSA(getDigestAlgoByOid('2.16.840.1.101.3.4.2.1'));
  expect(algorithm).toBe('sha256WithRsaEncryption');
  expect(getSignMechanismByName(algorithm)).toBe(MechanismEnum.SHA256_RSA_PKCS);
  expect(getSignAlgoByDigestForRSA('MD2')).toBe('md2WithRSAEncryption');
  expect(() => getSignAlgoByDigestForRSA('sha256')).toThrow('Invalid Digest Name sha256');
  expect(() => getDigestAlgoByOid('1.2.3')).toThrow('Invalid Hash Algo OID 1.2.3');
});

it('finds the digest mechanism of a pre-hash name written with a hyphen only', () => {
  expect(getHashCkm('sha3-384')).toBe(MechanismEnum.SHA3_384);
  expect(getHashCkm('SHAKE128')).toBe(MechanismEnum.SHAKE_128_KEY_DERIVATION);
  for (const none of ['SHA3_256', 'SHA1', '', undefined]) expect(getHashCkm(none)).toBeUndefined();
});
