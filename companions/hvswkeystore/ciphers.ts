/*
 * Turns a mechanism and a key into a function that encrypts, decrypts or digests one whole piece
 * of data. `prepareCipher` picks the RSA or AES branch by the key's type, and the mechanism's
 * parameters are checked there, so a bad one is refused before any data comes. The returned
 * functions check the data itself and keep no state from one call to the next.
 */
import { type CipherGCMTypes, createCipheriv, createDecipheriv, createHash } from 'node:crypto';
import {
  CKA,
  CKR,
  CKZ_DATA_SPECIFIED,
  KeyType,
  MechanismEnum as M,
  MechanismFlag,
} from '../../platform/cryptoki/constants';
import { type MechanismRecord, MechParams } from '../../platform/cryptoki/types';
import { type Attributes, numberOf, required } from './attributes';
import { type Hash, hashes } from './hashes';
import { toPrivateKey, toPublicKey } from './key-objects';
import { assertMechanism, needParameter } from './mechanisms';
import { Refusal } from './refusal';
import { applyPrivateKey, applyPublicKey, decryptOaep, decryptPkcs1, encryptOaep, encryptPkcs1 } from './rsa';

export type Transform = (data: Uint8Array) => Buffer;
type Direction = 'encrypt' | 'decrypt';

const BLOCK_SIZE = 16;

function prepareGcm(mechanism: MechanismRecord, key: Buffer, direction: Direction): Transform {
  const { iv, aad, tagBits } = needParameter(mechanism, MechParams.AesGCM, MechParams.AesGCMv240);
  const authTagLength = tagBits / 8;
  // `tagBits` has to make 12 to 16 whole bytes: 128 gives 16, while 100 gives 12.5 and is refused.
  if (iv.length === 0 || ![12, 13, 14, 15, 16].includes(authTagLength)) {
    throw new Refusal(CKR.MECHANISM_PARAM_INVALID);
  }
  const name = `aes-${key.length * 8}-gcm` as CipherGCMTypes;
  if (direction === 'encrypt') {
    return (data) => {
      const cipher = createCipheriv(name, key, iv, { authTagLength }).setAAD(aad);
      return Buffer.concat([cipher.update(data), cipher.final(), cipher.getAuthTag()]);
    };
  }
  return (data) => {
    if (data.length < authTagLength) throw new Refusal(CKR.ENCRYPTED_DATA_LEN_RANGE);
    // The tag is the tail of the data, where encryption puts it. With a 16-byte tag, 20 bytes
    // split into 4 bytes of ciphertext and the tag; exactly 16 stand for an empty text.
    const end = data.length - authTagLength;
    const decipher = createDecipheriv(name, key, iv, { authTagLength }).setAAD(aad);
    decipher.setAuthTag(data.subarray(end));
    const plain = decipher.update(data.subarray(0, end));
    // `final` is what checks the tag, so `plain` must not leave the function before it.
    try {
      return Buffer.concat([plain, decipher.final()]);
    } catch {
      throw new Refusal(CKR.ENCRYPTED_DATA_INVALID);
    }
  };
}

function prepareAes(mechanism: MechanismRecord, key: Buffer, direction: Direction): Transform {
  const { mechanism: number, parameter } = mechanism;
  // GCM has to branch off first: its parameter is a record, which the check for a raw 16-byte IV
  // below would refuse.
  if (number === M.AES_GCM) return prepareGcm(mechanism, key, direction);
  const isEcb = number === M.AES_ECB;
  if (!isEcb && !(parameter instanceof Uint8Array && parameter.length === BLOCK_SIZE)) {
    throw new Refusal(CKR.MECHANISM_PARAM_INVALID);
  }
  const name = `aes-${key.length * 8}-${isEcb ? 'ecb' : 'cbc'}`;
  const iv = isEcb ? null : (parameter as Uint8Array);
  const isPadded = number === M.AES_CBC_PAD;
  return (data) => {
    // Padding fills the last block on encryption, so 20 bytes become 32, and so do 16. Ciphertext
    // consists of whole blocks even with padding, hence the check on decryption.
    const mustFillBlocks = !isPadded || direction === 'decrypt';
    if (mustFillBlocks && data.length % BLOCK_SIZE !== 0) {
      throw new Refusal(direction === 'encrypt' ? CKR.DATA_LEN_RANGE : CKR.ENCRYPTED_DATA_LEN_RANGE);
    }
    const cipher = direction === 'encrypt' ? createCipheriv(name, key, iv) : createDecipheriv(name, key, iv);
    // Node pads by default, which would add a block to data that is to stay unpadded.
    cipher.setAutoPadding(isPadded);
    const start = cipher.update(data);
    try {
      return Buffer.concat([start, cipher.final()]);
    } catch {
      throw new Refusal(CKR.ENCRYPTED_DATA_INVALID);
    }
  };
}

function parseOaep(mechanism: MechanismRecord): { hash: Hash; label: Uint8Array } {
  const { hashAlg, mgf, source, sourceData } = needParameter(mechanism, MechParams.RsaOAEP);
  const hash = hashes.find((each) => each.digest === hashAlg);
  // Without a label the source may be left at 0.
  const isSourceKnown = source === CKZ_DATA_SPECIFIED || !sourceData?.length;
  // One entry of `hashes` supplies both digests, so a mask function over another hash than
  // `hashAlg` is refused.
  if (!hash || hash.mgf !== mgf || !isSourceKnown) throw new Refusal(CKR.MECHANISM_PARAM_INVALID);
  return { hash, label: sourceData ?? new Uint8Array() };
}

function prepareRsa(mechanism: MechanismRecord, key: Attributes, direction: Direction): Transform {
  const isEncryption = direction === 'encrypt';
  const keyObject = isEncryption ? toPublicKey(key) : toPrivateKey(key);
  switch (mechanism.mechanism) {
    case M.RSA_PKCS:
      return (data) => (isEncryption ? encryptPkcs1 : decryptPkcs1)(keyObject, data);
    case M.RSA_X_509:
      return (data) => (isEncryption ? applyPublicKey : applyPrivateKey)(keyObject, data);
    case M.RSA_PKCS_OAEP: {
      const { hash, label } = parseOaep(mechanism);
      return (data) => (isEncryption ? encryptOaep : decryptOaep)(keyObject, hash, label, data);
    }
    default:
      throw new Refusal(CKR.KEY_TYPE_INCONSISTENT);
  }
}

const AES_MECHANISMS: readonly number[] = [M.AES_ECB, M.AES_CBC, M.AES_CBC_PAD, M.AES_GCM];

export function prepareCipher(mechanism: MechanismRecord, key: Attributes, direction: Direction): Transform {
  assertMechanism(
    mechanism.mechanism,
    direction === 'encrypt' ? MechanismFlag.ENCRYPT : MechanismFlag.DECRYPT,
  );
  const keyType = numberOf(key, CKA.KEY_TYPE);
  if (keyType === KeyType.RSA) return prepareRsa(mechanism, key, direction);
  // Without the list, an RSA mechanism with a 16-byte parameter would run as CBC, since
  // `prepareAes` treats whatever is neither GCM nor ECB that way.
  if (keyType !== KeyType.AES || !AES_MECHANISMS.includes(mechanism.mechanism)) {
    throw new Refusal(CKR.KEY_TYPE_INCONSISTENT);
  }
  return prepareAes(mechanism, required(key, CKA.VALUE), direction);
}

export function prepareDigest({ mechanism }: MechanismRecord): Transform {
  assertMechanism(mechanism, MechanismFlag.DIGEST);
  // The `!` relies on `assertMechanism` to let through only digests that `hashes` contains.
  const hash = hashes.find((each) => each.digest === mechanism)!;
  return (data) => createHash(hash.name).update(data).digest();
}
