/** One entry of a token's key storage. */
export interface KeyStorageEntry {
  /** "private", "public" or "secret". */
  type: string;
  algorithm: { name: string };
  extractable: boolean;
  usages: readonly string[];
  /** The key object on the token. */
  key: object;
}

/** A key as the program keeps it outside the token. Byte strings are lower-case hex texts. */
export class Key {
  index = 0;
  /** Kind, "-", object handle in hex, "-", CKA_ID in hex. */
  id = '';
  keyStoreId = '';
  tokenId = '';
  /** `id` without its kind. */
  guid = '';
  /** The name contains "EC" for EC keys and "RSA" for RSA keys. */
  algorithm: { name?: string } = {};
  extractable = false;
  type = '';
  usages: readonly string[] | '' = '';
  /** The CKA_ID part of `id`. */
  mid = '';
  key: object = {};
  modulus = '';

  static parse(index: number, id: string, keyStoreId: string, entry: KeyStorageEntry): Key {
    const { type, algorithm, extractable, usages, key } = entry;
    const guid = id.replaceAll(`${type}-`, '');
    const lastHyphen = id.lastIndexOf('-');
    const mid = lastHyphen > 0 ? id.slice(lastHyphen + 1) : '';
    const record = { index, id, keyStoreId, guid, algorithm, extractable, type, usages, key, mid };
    return Object.assign(new Key(), record);
  }

  getKeySize(): number {
    throw new Error(
      'getKeySize() is not implemented for Key. Please use specific key classes like RSAKey, ECKey, etc.',
    );
  }
}
