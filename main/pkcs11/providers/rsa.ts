/*
 * Translates RSA keys between token attributes, JSON web keys and the DER forms SPKI and PKCS#8.
 * Two tables, `PUBLIC_PARTS` and `PRIVATE_PARTS`, drive each translation: their keys are the JWK
 * members, their values the attribute names, and their order that of the numbers in DER.
 * `RsaCrypto` fills in what is particular to RSA for `KeyPairs`, and the functions below it walk
 * the tables.
 */
import { Integer, Null, Sequence } from 'asn1js';
import * as core from 'webcrypto-core';
import { AsymmetricKeyAlgorithms } from '../../../common/algorithm-oids';
import { KeyType } from '../../../platform/cryptoki/constants';
import type { AttributeTemplate } from '../../../platform/cryptoki/template';
import type { CryptoKey } from '../crypto-key';
import { RsaCryptoKey } from '../key-kinds';
import { positiveInteger, toDer } from '../keys/der';
import { readMember, toBase64url } from './bytes';
import { hashOf } from './hashes';
import type { KeyRequest } from './key-family';
import { encodePrivateKeyInfo, encodePublicKeyInfo, parseKeyInfo, parseSequence } from './key-info';
import { KeyPairs } from './key-pairs';

const { oid: rsaEncryption } = AsymmetricKeyAlgorithms.RSA;

/** The numbers of a key in the order of RFC 8017, appendix A.1, and the attributes that hold them. */
const PUBLIC_PARTS = { n: 'modulus', e: 'publicExponent' } as const;
/**
 * The order is part of the format: `encodeNumbers` writes the members and `toJwk` reads them by
 * position. The public parts must stay first, since an RSAPrivateKey has n and e before d.
 */
const PRIVATE_PARTS = {
  ...PUBLIC_PARTS,
  d: 'privateExponent',
  p: 'prime1',
  q: 'prime2',
  dp: 'exp1',
  dq: 'exp2',
  qi: 'coefficient',
} as const;

type Parts = Partial<typeof PRIVATE_PARTS>;
type Member = keyof typeof PRIVATE_PARTS;

/**
 * `Object.keys` keeps the order in which string keys were written, which carries the order of the
 * tables into DER.
 */
const membersOf = (parts: Parts) => Object.keys(parts) as Member[];

/** The usages of all RSA algorithms. */
export const RSA_USAGES: core.ProviderKeyPairUsage = {
  privateKey: ['sign', 'decrypt', 'unwrapKey'],
  publicKey: ['verify', 'encrypt', 'wrapKey'],
};

export class RsaCrypto extends KeyPairs {
  readonly Key = RsaCryptoKey;
  readonly wrongKey = 'key: Is not PKCS11 CryptoKey';
  protected readonly keyType = KeyType.RSA;
  protected readonly generator = 'RSA_PKCS_KEY_PAIR_GEN';
  protected override readonly generationError = 'Rsa: Can not generate new key';
  protected readonly family = 'RSA';
  protected readonly importFormats = "'jwk', 'pkcs8' or 'spki'";
  protected readonly exportFormats = "'raw', 'jwk', 'pkcs8' or 'spki'";

  exportJwkPublicKey(key: CryptoKey): JsonWebKey {
    return exportParts(key, PUBLIC_PARTS);
  }

  exportJwkPrivateKey(key: CryptoKey): JsonWebKey {
    return exportParts(key, PRIVATE_PARTS);
  }

  /**
   * Gives only `kty`, `n` and `e`: an SPKI with this object identifier doesn't tell the hash or
   * the usages.
   */
  spki2jwk(raw: Uint8Array): JsonWebKey {
    const { algorithm, keyBytes } = parseKeyInfo(raw);
    if (algorithm !== rsaEncryption) throw new Error('SPKI is not RSA public key');
    return toJwk(parseNumbers(keyBytes), PUBLIC_PARTS);
  }

  jwk2spki(jwk: JsonWebKey): Uint8Array {
    return encodePublicKeyInfo(rsaEncryption, new Null(), this.jwk2raw(jwk));
  }

  pkcs2jwk(raw: Uint8Array): JsonWebKey {
    const { algorithm, keyBytes } = parseKeyInfo(raw);
    if (algorithm !== rsaEncryption) throw new Error('PKCS8 is not RSA private key');
    // An RSAPrivateKey starts with a version, which has no JWK member. Of its nine numbers eight
    // remain, one for each entry of `PRIVATE_PARTS`.
    const [, ...numbers] = parseNumbers(keyBytes);
    return toJwk(numbers, PRIVATE_PARTS);
  }

  jwk2pkcs(jwk: JsonWebKey): Uint8Array {
    // Version 0 stands for a key of two primes, the only kind that `PRIVATE_PARTS` can describe.
    const value = [new Integer({ value: 0 }), ...encodeNumbers(jwk, PRIVATE_PARTS)];
    return encodePrivateKeyInfo(rsaEncryption, new Null(), new Sequence({ value }));
  }

  /** An RSAPublicKey. */
  protected jwk2raw(jwk: JsonWebKey): Uint8Array {
    return toDer(new Sequence({ value: encodeNumbers(jwk, PUBLIC_PARTS) }));
  }

  /**
   * The token makes the pair from these two values; the modulus length is in bits, as in
   * WebCrypto.
   */
  protected describePair({ publicExponent, modulusLength }: KeyRequest): AttributeTemplate {
    return { publicExponent: publicExponent!, modulusBits: modulusLength! };
  }

  protected publicParts(jwk: JsonWebKey): AttributeTemplate {
    return toAttributes(jwk, PUBLIC_PARTS);
  }

  protected privateParts(jwk: JsonWebKey): AttributeTemplate {
    return toAttributes(jwk, PRIVATE_PARTS);
  }
}

function exportParts(key: CryptoKey, parts: Parts): JsonWebKey {
  const members = membersOf(parts);
  // Asks for all attributes in one call. `PRIVATE_PARTS` holds the public entries too, so it
  // serves as the lookup for either set.
  const values = key.key.getAttributes(members.map((member) => PRIVATE_PARTS[member]));
  const numbers = members.map((member) => [member, toNumber(values[PRIVATE_PARTS[member]])]);
  const { algorithm, usages } = key;
  return {
    kty: 'RSA',
    alg: jwkAlgName(algorithm.name, hashOf(key)),
    ext: true,
    key_ops: usages,
    ...Object.fromEntries(numbers),
  };
}

/** "RS256" and the like (RFC 7518, sections 3.1 and 4.1). */
function jwkAlgName(name: string, hash: string): string {
  // The digits at the end of the hash name: 'SHA-256' gives '256', 'SHA-1' gives '1'.
  const bits = /\d+$/.exec(hash)?.[0] ?? '';
  switch (name.toUpperCase()) {
    case 'RSA-OAEP':
      // SHA-1 is the default of OAEP in RFC 7518 and so has no suffix; SHA-256 gives
      // 'RSA-OAEP-256'.
      return bits === '1' ? 'RSA-OAEP' : `RSA-OAEP-${bits}`;
    case 'RSASSA-PKCS1-V1_5':
      return `RS${bits}`;
    case 'RSA-PSS':
      return `PS${bits}`;
    default:
      throw new core.OperationError('algorithm: Is not recognized');
  }
}

/** JSON web keys have no leading zero bytes; DER and some tokens do. */
function toNumber(bytes: Uint8Array): string {
  return toBase64url(core.EcUtils.trimStart(bytes));
}

function toAttributes(jwk: JsonWebKey, parts: Parts): AttributeTemplate {
  return Object.fromEntries(
    Object.entries(parts).map(([member, name]) => [name, readMember(jwk, member as Member)]),
  );
}

function encodeNumbers(jwk: JsonWebKey, parts: Parts): Integer[] {
  // DER integers are signed, while the JWK members are plain magnitudes. A modulus has its top bit
  // set and needs a zero byte in front to stay positive.
  return membersOf(parts).map((member) => positiveInteger(readMember(jwk, member)));
}

/** A SEQUENCE of INTEGERs. */
function parseNumbers(der: Uint8Array): string[] {
  return parseSequence(der).map((element) => {
    if (!(element instanceof Integer)) throw new Error('The RSA key holds something else than numbers');
    // The raw content bytes, in which a number with its top bit set still has its leading zero;
    // `toNumber` drops it.
    return toNumber(element.valueBlock.valueHexView);
  });
}

function toJwk(numbers: string[], parts: Parts): JsonWebKey {
  const members = membersOf(parts);
  // A key of more than two primes has one element more, and no token takes it.
  if (numbers.length !== members.length) throw new Error('The RSA key has other parts than expected');
  // Pairs by position, which the length check before it makes complete: no member is left
  // undefined and no number is lost.
  return { kty: 'RSA', ...Object.fromEntries(members.map((member, index) => [member, numbers[index]])) };
}
