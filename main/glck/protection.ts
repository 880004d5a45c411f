import type { KeyObject } from 'node:crypto';
import type { ByteReader, ByteWriter } from './byte-stream';
import type { CipherDefinition } from './cipher-processor';

/** The keys that every installation has. A protection names none of them: the reader tries them all. */
export interface Keysets {
  /** AES-256 keys. */
  ALPHA: Uint8Array[];
  /** Private EC keys on secp224r1. */
  BETA: KeyObject[];
  /** Private DSA keys. */
  DELTA: KeyObject[];
  /** Private RSA keys. */
  GAMMA: KeyObject[];
}

export type ProtectionKeysets = Pick<Keysets, 'ALPHA' | 'BETA'>;

/** How an agreed secret becomes a key: PBKDF2 with HMAC-SHA256. */
export interface Kdf {
  salt: Uint8Array;
  iterations: number;
}

/** Header and body of one protection. They may be written to different places, the header more than once. */
export interface ProtectionEncoder {
  encodeHeaderData(stream: ByteWriter): void;
  /** The linked list keeps the chunks apart, the EC protections join them. */
  encodeData(stream: ByteWriter, chunks: readonly Uint8Array[], kdf?: Kdf): void;
}

/** Takes the body to its end, and gives what opened: nothing under foreign keysets or another `kdf`. */
export type BodyDecoder = (stream: ByteReader, kdf?: Kdf) => Uint8Array[];

/** A keyed layer. Its header begins with its id, which is read already when `decodeHeader` is called. */
export interface Protection {
  generate(keysets: ProtectionKeysets, cipher: CipherDefinition): ProtectionEncoder;
  decodeHeader(keysets: ProtectionKeysets, stream: ByteReader): BodyDecoder;
}

export const LINKED_LIST_STANDARD_IDENTIFIER = 137531700;
export const EC_SHUFFLE_STANDARD_IDENTIFIER = 42538041;
export const EC_SHUFFLE_MIXED_IDENTIFIER = 4987254;
export const EC_PEER_FORCE_IDENTIFIER = 633381379;
