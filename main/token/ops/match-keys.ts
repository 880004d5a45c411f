import { KeyTypeStr } from '../../../common/enums';
import type { AttributeName } from '../../../platform/cryptoki/template';
import type { TokenObject } from '../../../platform/cryptoki/token-object';
import { Misc } from '../../core/misc';
import type { KeyDescription } from '../../pkcs11/crypto-key';
import { ECPublicKey } from '../../pkcs11/keys/ec-keys';
import { Key, type KeyStorageEntry } from '../../pkcs11/keys/key';
import { RSAPublicKey } from '../../pkcs11/keys/rsa-keys';
import { readObject } from '../../pkcs11/read-object';
import type { Certificate } from '../../pki/certificate';
import type { BaseToken } from '../base-token';

/** One entry of the container's key storage. */
export interface KeyItem extends KeyStorageEntry {
  id: string;
  key: TokenObject;
  said: Partial<KeyDescription>;
}

/** Key object id to key, in the order of the token's listing. */
export type KeyMap = Map<string, KeyItem>;

/** Attribute values read so far in one pass, by the id of their key. Empty for a key that has none. */
export type AttributeMemo = Map<string, Uint8Array>;

/** What tells a certificate's key from all others on a token. */
interface PublicValue {
  /** Part of the algorithm name of such keys. */
  family: string;
  attribute: 'modulus' | 'pointEC' | 'publicKeyInfo';
  bytes: Buffer;
}

export async function findKeyByCert(
  token: BaseToken,
  type: 'private' | 'public',
  cert: Certificate,
): Promise<Key | undefined> {
  if (!token.crypto) return undefined;
  const { keyStorage } = token.crypto;
  const id = type === 'private' ? cert.privateKeyId : cert.publicKeyId;
  // Nearly always it is where the last listing found it, and reading all keys of a full token takes a while. Where a
  // private key doesn't tell whose it is, the public one of its CKA_ID does.
  const near = [() => keyStorage.keymapOf(id), () => keyStorage.keymap(token.extractKeyId(id))];
  for (const read of [...(id ? near : []), () => keyStorage.keymap()]) {
    const key = await token.findKeyByCertEx(type, cert, await read(), new Map());
    if (key) return key;
  }
  return undefined;
}

/** The key with the certificate's own CKA_ID comes first; where it isn't the right one, any other may be. */
export async function findKeyByCertEx(
  token: BaseToken,
  type: 'private' | 'public',
  cert: Certificate,
  keymap: KeyMap,
  memo: AttributeMemo,
): Promise<Key | undefined> {
  const isOwn = keyMatcher(token, cert, keymap, memo);
  const isMatch = (item: KeyItem) => item.type === type && isOwn(item);
  const item = keysUnder(token, keymap, cert.mid).find(isMatch) ?? [...keymap.values()].find(isMatch);
  return item && Key.parse(0, item.id, cert.keyStoreId, item);
}

/** What tells the certificate's keys, private and public ones, from all others. */
export function keyMatcher(
  token: BaseToken,
  cert: Certificate,
  keymap: KeyMap,
  memo: AttributeMemo,
): (item: KeyItem) => boolean {
  const wanted = publicValueOf(cert);
  return (item) => {
    if (!wanted || !item.algorithm.name.includes(wanted.family)) return false;
    const value = readPublicValue(token, item, wanted.attribute, keymap, memo);
    return value !== undefined && wanted.bytes.equals(withoutLeadingZeros(value));
  };
}

const byCkaId = new WeakMap<KeyMap, Map<string, KeyItem[]>>();

/** The keys with one CKA_ID. They are sorted once: a full token has as many certificates as keys. */
function keysUnder(token: BaseToken, keymap: KeyMap, ckaId: string): KeyItem[] {
  let sorted = byCkaId.get(keymap);
  if (!sorted) {
    sorted = new Map();
    for (const item of keymap.values()) {
      const key = token.extractKeyId(item.id);
      sorted.set(key, [...(sorted.get(key) ?? []), item]);
    }
    byCkaId.set(keymap, sorted);
  }
  return sorted.get(ckaId) ?? [];
}

/** Absent too when the token withholds it. */
export function getAttributeFromItem(
  item: KeyItem,
  name: AttributeName,
  memo: AttributeMemo,
): Uint8Array | undefined {
  let value = memo.get(item.id);
  if (!value) {
    const { key, said } = item;
    value = said[name as keyof KeyDescription] as Uint8Array | undefined;
    value ??= readObject(key.session, () => key.tryGetAttributes([name])[name] as Uint8Array | undefined);
    if (value) memo.set(item.id, value);
  }
  return value?.length ? value : undefined;
}

/** Nothing for a key that couldn't be read, or that no token holds. */
function publicValueOf({ keyType, publicKey, subjectPublicKeyInfo }: Certificate): PublicValue | undefined {
  switch (keyType) {
    case KeyTypeStr.RSA:
      if (!(publicKey instanceof RSAPublicKey)) return undefined;
      return {
        family: 'RSA',
        attribute: 'modulus',
        bytes: withoutLeadingZeros(Buffer.from(publicKey.modulus, 'hex')),
      };
    case KeyTypeStr.ECDSA:
      if (!(publicKey instanceof ECPublicKey)) return undefined;
      return { family: 'EC', attribute: 'pointEC', bytes: Buffer.from(publicKey.octedValue(), 'hex') };
    case KeyTypeStr.ML_DSA:
    case KeyTypeStr.SLH_DSA:
      if (!publicKey || !subjectPublicKeyInfo) return undefined;
      return {
        family: keyType,
        attribute: 'publicKeyInfo',
        bytes: Buffer.from(Misc.base64ToUint8Array(subjectPublicKeyInfo)),
      };
    case KeyTypeStr.DSA:
    case KeyTypeStr.UNKNOWN:
      return undefined;
  }
}

/** Some tokens keep a modulus with the sign byte of a DER INTEGER. The other values begin with their tag. */
export function withoutLeadingZeros(bytes: Uint8Array): Buffer {
  const start = bytes.findIndex((byte) => byte !== 0);
  return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).subarray(Math.max(start, 0));
}

function readPublicValue(
  token: BaseToken,
  item: KeyItem,
  attribute: PublicValue['attribute'],
  keymap: KeyMap,
  memo: AttributeMemo,
): Uint8Array | undefined {
  const value = getAttributeFromItem(item, attribute, memo);
  if (value || memo.has(item.id)) return value;
  const pairValue =
    attribute === 'pointEC' && item.type === 'private' ? pointOfPair(token, item, keymap, memo) : undefined;
  memo.set(item.id, pairValue ?? new Uint8Array());
  return pairValue;
}

/**
 * PKCS#11 gives CKA_EC_POINT to public keys alone, so a private key is known by the public key of its CKA_ID.
 * Where several pairs share one, nothing tells which is whose, and a guess could get the wrong key deleted.
 */
function pointOfPair(
  token: BaseToken,
  privateKey: KeyItem,
  keymap: KeyMap,
  memo: AttributeMemo,
): Uint8Array | undefined {
  const namesakes = keysUnder(token, keymap, token.extractKeyId(privateKey.id)).filter(({ algorithm }) =>
    algorithm.name.includes('EC'),
  );
  const publicKeys = namesakes.filter(({ type }) => type === 'public');
  if (namesakes.length - publicKeys.length !== 1) return undefined;
  const [point, ...others] = publicKeys.map((item) => getAttributeFromItem(item, 'pointEC', memo));
  return point && others.every((other) => other && Buffer.from(other).equals(point)) ? point : undefined;
}
