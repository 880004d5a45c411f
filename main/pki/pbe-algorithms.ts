import type { CryptoEngineAlgorithmParams } from 'pkijs';

/** The ciphers, schemes and hashes that protect PKCS#12 files. */

/** Lengths in bytes. */
const CIPHERS = [
  { oid: '1.2.840.113549.3.2', name: 'RC2-40-CBC', length: 5, ivLength: 8 },
  { oid: '1.2.840.113549.3.7', name: 'DES-EDE3-CBC', length: 24, ivLength: 8 },
  { oid: '2.16.840.1.101.3.4.1.2', name: 'AES-128-CBC', length: 16, ivLength: 16 },
  { oid: '2.16.840.1.101.3.4.1.22', name: 'AES-192-CBC', length: 24, ivLength: 16 },
  { oid: '2.16.840.1.101.3.4.1.42', name: 'AES-256-CBC', length: 32, ivLength: 16 },
];

/** The schemes of RFC 7292, appendix C. */
export const PBES1_SCHEMES = [
  { oid: '1.2.840.113549.1.12.1.3', cipher: 'DES-EDE3-CBC', length: 24 },
  { oid: '1.2.840.113549.1.12.1.6', cipher: 'RC2-40-CBC', length: 5 },
];
export const PBES1_IV_LENGTH = 8;

export const HASH_BITS: Record<string, number> = {
  'sha-1': 160,
  'sha-256': 256,
  'sha-384': 384,
  'sha-512': 512,
};

export interface CipherParameters {
  name: string;
  /** Of the key, in bytes. */
  length: number;
  iv: Uint8Array<ArrayBuffer>;
}

export function findCipher(name: string) {
  return CIPHERS.find((known) => known.name === name.toUpperCase());
}

export function findCipherByOid(oid: string) {
  return CIPHERS.find((known) => known.oid === oid);
}

/** What an operation needs to know of an algorithm; nothing for one that isn't of PKCS#12. */
export function algorithmParameters(
  name: string,
  operation: string,
  random: (length: number) => Uint8Array<ArrayBuffer>,
): CryptoEngineAlgorithmParams | undefined {
  const action = operation.toLowerCase();
  if (name.toUpperCase() === 'PBKDF2') {
    if (action !== 'derivekey') return { algorithm: { name: 'PBKDF2' }, usages: [] };
    const algorithm = {
      name: 'PBKDF2',
      hash: { name: 'SHA-256' },
      salt: new Uint8Array(),
      iterations: 10000,
    };
    return { algorithm, usages: ['encrypt', 'decrypt'] };
  }
  const cipher = findCipher(name);
  if (!cipher) return undefined;
  const usages: KeyUsage[] = ['encrypt', 'decrypt', 'wrapKey', 'unwrapKey'];
  const description = { name: cipher.name, length: cipher.length };
  switch (action) {
    case 'importkey':
    case 'exportkey':
    case 'generatekey':
      return { algorithm: description, usages };
    case 'encrypt':
    case 'decrypt':
      return { algorithm: { ...description, iv: random(cipher.ivLength) }, usages };
    default:
      return { algorithm: cipher.name.startsWith('AES') ? description : { name: cipher.name }, usages: [] };
  }
}
