/*
 * Checks the signatures of the key store against other implementations: the openssl command for
 * RSA and ECDSA, stored OpenSSL vectors and the noble library for ML-DSA and SLH-DSA. All tests
 * share one session, one RSA pair and one EC pair, made while the module loads. Most sign through
 * the session and let the other side verify; the vector test goes the other way, importing a
 * foreign key and checking a foreign signature. Running it needs an openssl program on the path.
 */
import { execFileSync } from 'node:child_process';
import { createHash, createPublicKey, randomBytes } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { sha512 } from '@noble/hashes/sha2.js';
import { shake256_64 } from '@noble/hashes/sha3.js';
import { ml_dsa65 } from '@noble/post-quantum/ml-dsa.js';
import { slh_dsa_sha2_128f } from '@noble/post-quantum/slh-dsa.js';
import { expect, it } from 'vitest';
import {
  CKH,
  CKP,
  CKR,
  KeyType,
  MechanismEnum,
  ObjectClass,
  RsaMgf,
} from '../../platform/cryptoki/constants';
import { type MechanismParameter, MechParams } from '../../platform/cryptoki/types';
import { load, makeToken, newFolder } from './fixture';
import signedByOpenssl from './openssl-signatures.json';

/**
 * Holds the key, signature and data files that verifyWithOpenssl writes under fixed names. Each
 * call overwrites the last ones, which works because the writes and the openssl run are
 * synchronous.
 */
const folder = newFolder();
const { session } = makeToken(load());
const DATA = Buffer.from('to be signed');
const CONTEXT = Buffer.from('ctx');
const asParams = (parameter: MechanismParameter) => ({ toCKI: () => parameter });

const rsa = session.generateKeyPair(
  'RSA_PKCS_KEY_PAIR_GEN',
  // PSS leaves the first byte out when the modulus has one bit more than whole bytes.
  { modulusBits: 2049, publicExponent: Buffer.of(1, 0, 1), verify: true },
  { sign: true },
);
/**
 * The parameters name P-521, on which toDer depends with its halves of 66 bytes.
 */
const ec = session.generateKeyPair(
  'EC_KEY_PAIR_GEN',
  { paramsEC: Buffer.from('06052b81040023', 'hex'), verify: true },
  { sign: true },
);

/**
 * Returns what openssl prints, "Verified OK" on success. A failed check makes openssl exit with an
 * error, so execFileSync throws and the test fails there. openssl hashes DATA itself, hence `hash`
 * must be the one the signature was made with.
 */
function verifyWithOpenssl(keys: typeof rsa, signature: Buffer, hash: string, ...options: string[]): string {
  const key = createPublicKey({
    key: keys.publicKey.getAttribute('publicKeyInfo'),
    format: 'der',
    type: 'spki',
  });
  const path = (name: string) => join(folder, name);
  writeFileSync(path('key.pem'), key.export({ type: 'spki', format: 'pem' }));
  writeFileSync(path('signature'), signature);
  writeFileSync(path('data'), DATA);
  const files = ['-verify', path('key.pem'), '-signature', path('signature'), path('data')];
  return execFileSync('openssl', ['dgst', `-${hash}`, ...options, ...files], { encoding: 'utf8' }).trim();
}

it.each(['SHA1', 'SHA256', 'SHA512', 'SHA3_256'] as const)('signs with RSA and %s for openssl', (name) => {
  const signature = session.createSign(`${name}_RSA_PKCS`, rsa.privateKey).once(DATA);
  // openssl spells the names its own way: SHA3_256 becomes sha3-256, SHA256 just sha256.
  expect(verifyWithOpenssl(rsa, signature, name.toLowerCase().replace('_', '-'))).toBe('Verified OK');
});

it.each([
  { hash: 'SHA256', saltLen: 32, isHashed: false },
  { hash: 'SHA256', saltLen: 32, isHashed: true },
  { hash: 'SHA3_224', saltLen: 20, isHashed: false },
  { hash: 'SHA512', saltLen: 0, isHashed: true },
] as const)(
  'signs with PSS, $hash and a salt of $saltLen bytes for openssl',
  ({ hash, saltLen, isHashed }) => {
    const opensslName = hash.toLowerCase().replace('_', '-');
    const parameter = {
      type: MechParams.RsaPSS,
      hashAlg: MechanismEnum[hash],
      mgf: RsaMgf[`MGF1_${hash}`],
      saltLen,
    } as const;
    // RSA_PKCS_PSS takes a finished digest, the other names hash the data themselves. openssl has
    // to accept both alike, since it sees only DATA and the signature.
    const name = isHashed ? 'RSA_PKCS_PSS' : (`${hash}_RSA_PKCS_PSS` as const);
    const mechanism = { name, params: asParams(parameter) };
    const data = isHashed ? createHash(opensslName).update(DATA).digest() : DATA;

    const signature = session.createSign(mechanism, rsa.privateKey).once(data);

    const options = ['-sigopt', 'rsa_padding_mode:pss', '-sigopt', `rsa_pss_saltlen:${saltLen}`];
    expect(verifyWithOpenssl(rsa, signature, opensslName, ...options)).toBe('Verified OK');
    expect(session.createVerify(mechanism, rsa.publicKey).once(data, signature)).toBe(true);
    // One flipped bit must turn the answer to false, not into an error. It comes after the openssl
    // check because it changes the buffer in place.
    signature[40]! ^= 1;
    expect(session.createVerify(mechanism, rsa.publicKey).once(data, signature)).toBe(false);
  },
);

/** The DER form of r and s, each 66 bytes with zeros in front. */
function toDer(signature: Buffer): Buffer {
  const integer = (bytes: Buffer) => {
    const start = bytes.findIndex((byte) => byte !== 0);
    // DER integers are signed, so a first byte of 0x80 or more needs a zero before it. `start - 1`
    // always exists then: a P-521 value has at most 521 bits in 528, so its first byte is 0 or 1.
    const content = bytes.subarray(bytes[start]! & 0x80 ? start - 1 : start);
    return Buffer.concat([Buffer.of(2, content.length), content]);
  };
  const body = Buffer.concat([integer(signature.subarray(0, 66)), integer(signature.subarray(66))]);
  // 0x81 announces a length in one further byte, needed from 128 up. The body is at most 2 * (2 +
  // 66) = 136 bytes.
  return Buffer.concat([Buffer.of(0x30, 0x81, body.length), body]);
}

it.each(['ECDSA', 'ECDSA_SHA384', 'ECDSA_SHA3_512'] as const)(
  'signs with %s on P-521 for openssl',
  (name) => {
    // Plain ECDSA signs a digest made by the caller, here SHA-256. The other names lose their
    // "ECDSA_" prefix, so ECDSA_SHA3_512 gives sha3-512.
    const hash = name === 'ECDSA' ? 'sha256' : name.slice(6).toLowerCase().replace('_', '-');
    const data = name === 'ECDSA' ? createHash(hash).update(DATA).digest() : DATA;
    const signature = session.createSign(name, ec.privateKey).once(data);
    expect(verifyWithOpenssl(ec, toDer(signature), hash)).toBe('Verified OK');
  },
);

const context = (pContext?: Buffer, hedgeVariant = CKH.HEDGE_REQUIRED) =>
  asParams({ type: MechParams.SignAdditionalContext, hedgeVariant, pContext });

it.each(signedByOpenssl)('takes a private key and a signature of OpenSSL 3.5: $name', (vector) => {
  const isMlDsa = vector.name === 'ml-dsa-44';
  const keyType = isMlDsa ? KeyType.ML_DSA : KeyType.SLH_DSA;
  const name = isMlDsa ? 'ML_DSA' : 'SLH_DSA';
  const publicKeyInfo = Buffer.from(vector.publicKeyInfo, 'base64');
  const signature = Buffer.from(vector.signature, 'base64');
  const wrapping = session.generateKey('AES_KEY_GEN', { valueLen: 32, encrypt: true, unwrap: true });
  const cipher = { name: 'AES_CBC_PAD', params: randomBytes(16) } as const;
  // The private key enters by unwrapping, so it is first encrypted under a fresh AES key that may
  // both encrypt and unwrap.
  const wrapped = session.createCipher(cipher, wrapping).once(Buffer.from(vector.privateKeyInfo, 'base64'));

  // The template names no parameter set; that has to come out of the wrapped encoding.
  const privateKey = session.unwrapKey(cipher, wrapping, wrapped, {
    class: ObjectClass.PRIVATE_KEY,
    keyType,
  });
  // The raw public key is the tail of its SubjectPublicKeyInfo: 1312 bytes for ML-DSA-44, 32 for
  // SLH-DSA-SHA2-128s.
  const publicKey = session.create({
    class: ObjectClass.PUBLIC_KEY,
    keyType,
    parameterSet: isMlDsa ? CKP.ML_DSA_44 : CKP.SLH_DSA_SHA2_128S,
    value: publicKeyInfo.subarray(isMlDsa ? -1312 : -32),
    verify: true,
  });

  // The private key must lead to the same public key, though only the private encoding was
  // imported.
  expect(privateKey.getAttribute('publicKeyInfo')).toEqual(publicKeyInfo);
  expect(publicKey.getAttribute('publicKeyInfo')).toEqual(publicKeyInfo);
  const verify = (pContext?: Buffer) =>
    session.createVerify({ name, params: context(pContext) }, publicKey).once(DATA, signature);
  expect(verify(CONTEXT)).toBe(true);
  // The context is part of what is signed, so leaving it out must fail.
  expect(verify()).toBe(false);
});

it('signs with ML-DSA and SLH-DSA over a hash: its own where the mechanism names it, else the one it is given', () => {
  const makeKeys = (name: 'ML_DSA' | 'SLH_DSA', parameterSet: number) => {
    const keys = session.generateKeyPair(
      `${name}_KEY_PAIR_GEN`,
      { parameterSet, verify: true },
      { sign: true },
    );
    // The raw public key, in the form the noble verify functions take.
    return { ...keys, value: keys.publicKey.getAttribute('value') };
  };
  const mlDsa = makeKeys('ML_DSA', CKP.ML_DSA_65);
  const slhDsa = makeKeys('SLH_DSA', CKP.SLH_DSA_SHA2_128F);

  const named = { name: 'HASH_ML_DSA_SHA512', params: context(CONTEXT) } as const;
  // No context is given, which matches the noble check below that passes none either.
  const generic = {
    name: 'HASH_SLH_DSA',
    params: asParams({
      type: MechParams.HashSignAdditionalContext,
      hedgeVariant: CKH.HEDGE_PREFERRED,
      hash: MechanismEnum.SHAKE_256_KEY_DERIVATION,
    }),
  } as const;

  const first = session.createSign(named, mlDsa.privateKey).once(DATA);
  expect(ml_dsa65.prehash(sha512).verify(first, DATA, mlDsa.value, { context: CONTEXT })).toBe(true);
  // SHAKE256 with 64 bytes of output, the length the generic mechanism expects for this hash.
  const digest = shake256_64(DATA);
  const second = session.createSign(generic, slhDsa.privateKey).once(digest);
  expect(slh_dsa_sha2_128f.prehash(shake256_64).verify(second, DATA, slhDsa.value)).toBe(true);
  expect(session.createVerify(generic, slhDsa.publicKey).once(digest, second)).toBe(true);
  // DATA has 12 bytes where a digest of 64 is due.
  expect(() => session.createSign(generic, slhDsa.privateKey).once(DATA)).toThrow(
    expect.objectContaining({ code: CKR.DATA_LEN_RANGE }),
  );

  const sign = (hedge: CKH) =>
    session.createSign({ name: 'ML_DSA', params: context(undefined, hedge) }, mlDsa.privateKey).once(DATA);
  // Without randomness, signing the same data twice gives the same bytes; with hedging the two
  // signatures differ.
  expect(sign(CKH.DETERMINISTIC_REQUIRED)).toEqual(sign(CKH.DETERMINISTIC_REQUIRED));
  expect(sign(CKH.HEDGE_REQUIRED)).not.toEqual(sign(CKH.HEDGE_REQUIRED));
});
