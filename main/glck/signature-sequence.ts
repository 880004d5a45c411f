/*
 * Packs data into one byte sequence together with signatures over it, and gets it back after
 * checking them. Encoding writes a leading identifier, then one entry for each id in shuffled
 * order. Decoding gathers the entries until the stream is used up and verifies only afterwards,
 * because the data may stand behind its signatures. Both directions use one table to learn which
 * keyset and hash belong to an id.
 */
import { createPublicKey, randomInt, sign, verify } from 'node:crypto';
import { ByteReader, ByteWriter } from './byte-stream';
import { shuffle } from './common-utils';
import type { Keysets } from './protection';

const CHAINED_SIGNATURE_IDENTIFIER = 462393322;
const SIGNATURE_DATA_IDENTIFIER = 892631438;
const ECDSA_SHA256_SIGNATURE_IDENTIFIER = 381788245;
const RSA_SHA256_SIGNATURE_IDENTIFIER = 564112744;
const DSA_SHA1_SIGNATURE_IDENTIFIER = 816141563;

interface SignatureKind {
  name: string;
  keyset: 'BETA' | 'DELTA' | 'GAMMA';
  hash: string;
}

const KINDS = new Map<number, SignatureKind>([
  [ECDSA_SHA256_SIGNATURE_IDENTIFIER, { name: 'ECDSA_SHA256', keyset: 'BETA', hash: 'sha256' }],
  [RSA_SHA256_SIGNATURE_IDENTIFIER, { name: 'RSA_SHA256', keyset: 'GAMMA', hash: 'sha256' }],
  [DSA_SHA1_SIGNATURE_IDENTIFIER, { name: 'DSA_SHA1', keyset: 'DELTA', hash: 'sha1' }],
]);

/** Data among signatures over it, each by some key of a keyset. */
export class GLCKSignatureProcessor {
  static encodeSignatureSequence(keysets: Keysets, data: Uint8Array): Buffer {
    const stream = new ByteWriter().number(4, CHAINED_SIGNATURE_IDENTIFIER);
    // Two of the three signatures are ECDSA; each draws its key separately, so they may come from
    // different keys or the same one.
    const ids = [
      ECDSA_SHA256_SIGNATURE_IDENTIFIER,
      RSA_SHA256_SIGNATURE_IDENTIFIER,
      ECDSA_SHA256_SIGNATURE_IDENTIFIER,
      SIGNATURE_DATA_IDENTIFIER,
    ];
    for (const id of shuffle(ids)) {
      const kind = KINDS.get(id);
      // The data's own id is not in KINDS, so a missing kind means that the data itself is
      // written.
      stream.number(4, id).block(2, kind ? signData(keysets, kind, data) : data);
    }
    return stream.toBuffer();
  }

  /** The data, once every signature has been found good. */
  static decodeSignatureSequence(keysets: Keysets, bytes: Uint8Array): Uint8Array {
    const stream = new ByteReader(bytes);
    const id = stream.number(4);
    if (id !== CHAINED_SIGNATURE_IDENTIFIER) {
      const [expected, got] = [CHAINED_SIGNATURE_IDENTIFIER, id].map((each) => `0x${each.toString(16)}`);
      throw new Error(
        `GLCKSignatureProcessor.decodeSignatureSequence():Invalid ID, expected ${expected}, got ${got}!`,
      );
    }
    let data: Uint8Array = new Uint8Array();
    const signatures: [number, Uint8Array][] = [];
    do {
      const entry = stream.number(4);
      const content = stream.block(2);
      if (entry === SIGNATURE_DATA_IDENTIFIER) data = content;
      else signatures.push([entry, content]);
    } while (stream.left > 0);
    for (const [entry, signature] of signatures) assertSignature(keysets, entry, data, signature);
    return data;
  }
}

function signData(keysets: Keysets, { keyset, hash }: SignatureKind, data: Uint8Array): Uint8Array {
  const keys = keysets[keyset];
  // randomInt throws for 0, so the keyset must hold at least one key.
  return sign(hash, data, keys[randomInt(keys.length)]!);
}

function assertSignature(keysets: Keysets, id: number, data: Uint8Array, signature: Uint8Array): void {
  const kind = KINDS.get(id);
  if (!kind) {
    throw new Error('GLCKSignatureProcessor.decodeSignatureSequence(): Invalid Signature validator found!!');
  }
  const { name, keyset, hash } = kind;
  // An entry doesn't name its key, so the keys of the keyset are tried until one fits. They are
  // private keys, hence the derived public half.
  if (keysets[keyset].some((key) => verify(hash, data, createPublicKey(key), signature))) return;
  // 'ECDSA_SHA256' gives 'ECDSA'.
  const algorithm = name.slice(0, name.indexOf('_'));
  throw new Error(`GLCKSignatureProcessor.${name}_Validate():${algorithm} Signature Verification failed!!`);
}
