/*
 * Makes the attribute maps of new objects: from given values, as copies, by generation, by
 * unwrapping and by derivation. Key material and template meet in combine, then makeObject fills
 * in what is left out; generated keys also pass makeLocalKey, which records their origin. Nothing
 * is stored here: each function returns its result, and a template that doesn't fit ends in a
 * Refusal.
 */
import { CKA, CKR, MechanismFlag, ObjectClass } from '../../platform/cryptoki/constants';
import type { MechanismRecord } from '../../platform/cryptoki/types';
import {
  type Attributes,
  addDefaults,
  bool,
  change,
  isKeyWithSecret,
  isTrue,
  numberOf,
  required,
  ulong,
} from './attributes';
import { prepareCipher } from './ciphers';
import { deriveSecret, generateKeyPair, generateSecretKey, type KeyPair } from './generation';
import { completeKey } from './keys';
import { assertMechanism } from './mechanisms';
import { parsePrivateKeyInfo } from './private-key-info';
import { Refusal } from './refusal';

/** Lays what a template says around what the key is; they must not contradict each other. */
function combine(template: Attributes, objectClass: ObjectClass, key: Attributes): Attributes {
  // The class goes in last, so it holds even if the key material brought one.
  const given = new Map([...key, [CKA.CLASS as number, ulong(objectClass)]]);
  for (const type of [CKA.CLASS, CKA.KEY_TYPE]) {
    // Only values present on both sides are compared; a template may leave out class and key type.
    const [wanted, real] = [template.get(type), given.get(type)];
    if (wanted && real && !wanted.equals(real)) throw new Refusal(CKR.TEMPLATE_INCONSISTENT);
  }
  // Later entries win: where both have an attribute, the key's real value replaces the template's.
  return new Map([...template, ...given]);
}

/** An object made from the caller's own values. */
export function makeObject(template: Attributes): Attributes {
  // Works on a new map, so the caller's template gains no entries. completeKey then changes that
  // map in place, as its result isn't used.
  const object = addDefaults(new Map(template));
  if (object.has(CKA.KEY_TYPE)) completeKey(object);
  return object;
}

/**
 * The three attributes below are set on the copy directly and taken out of the changes, so that
 * change() sees only the rest. A private original refuses a template that says it isn't private,
 * while a public one may become private.
 */
export function copyObject(original: Attributes, template: Attributes): Attributes {
  const copy = new Map(original);
  const changes = new Map(template);
  // Only a copy can change these, and never towards less protection.
  for (const type of [CKA.TOKEN, CKA.PRIVATE, CKA.MODIFIABLE]) {
    const value = changes.get(type);
    if (type === CKA.PRIVATE && isTrue(original, type) && value?.[0] === 0) {
      throw new Refusal(CKR.TEMPLATE_INCONSISTENT);
    }
    if (value) copy.set(type, value);
    changes.delete(type);
  }
  return changes.size > 0 ? change(copy, changes) : copy;
}

const PUBLIC_PARTS = [CKA.EC_PARAMS, CKA.EC_POINT, CKA.MODULUS, CKA.PUBLIC_EXPONENT];

/** The public key of a private RSA or EC key, for the same place. */
export function makePublicHalf(privateKey: Attributes): Attributes {
  // An RSA key has no curve or point and an EC key no modulus or exponent, so absent types are
  // dropped before required() asks for them. Only types listed here are carried over.
  const shared = [CKA.TOKEN, CKA.ID, CKA.KEY_TYPE, ...PUBLIC_PARTS].filter((type) => privateKey.has(type));
  return makeObject(
    new Map([
      [CKA.CLASS as number, ulong(ObjectClass.PUBLIC_KEY)],
      [CKA.VERIFY, bool(true)],
      ...shared.map((type) => [type, required(privateKey, type)] as [number, Buffer]),
    ]),
  );
}

/** A key made on the token, which therefore knows where it has been. */
function makeLocalKey(attributes: Attributes, mechanism: number): Attributes {
  // The defaults must come first, because SENSITIVE is required below. The origin is set
  // afterwards and so overwrites whatever a template claimed: a key with EXTRACTABLE true gets
  // NEVER_EXTRACTABLE false.
  const key = makeObject(attributes);
  key.set(CKA.LOCAL, bool(true)).set(CKA.KEY_GEN_MECHANISM, ulong(mechanism));
  if (isKeyWithSecret(key)) {
    key.set(CKA.ALWAYS_SENSITIVE, required(key, CKA.SENSITIVE));
    key.set(CKA.NEVER_EXTRACTABLE, bool(!isTrue(key, CKA.EXTRACTABLE)));
  }
  return key;
}

export function makeSecretKey(mechanism: MechanismRecord, template: Attributes): Attributes {
  const key = combine(template, ObjectClass.SECRET_KEY, generateSecretKey(mechanism, template));
  return makeLocalKey(key, mechanism.mechanism);
}

export function makeKeyPair(
  mechanism: MechanismRecord,
  publicTemplate: Attributes,
  privateTemplate: Attributes,
): KeyPair {
  // Only the public template steers the generation. The private one is first compared with the
  // finished key, so a wrong key type there is refused after the work is done.
  const pair = generateKeyPair(mechanism, publicTemplate);
  const publicKey = combine(publicTemplate, ObjectClass.PUBLIC_KEY, pair.publicKey);
  const privateKey = combine(privateTemplate, ObjectClass.PRIVATE_KEY, pair.privateKey);
  return {
    publicKey: makeLocalKey(publicKey, mechanism.mechanism),
    privateKey: makeLocalKey(privateKey, mechanism.mechanism),
  };
}

export function unwrapKey(
  mechanism: MechanismRecord,
  unwrappingKey: Attributes,
  wrapped: Uint8Array,
  template: Attributes,
): Attributes {
  assertMechanism(mechanism.mechanism, MechanismFlag.UNWRAP);
  let plain: Buffer;
  try {
    plain = prepareCipher(mechanism, unwrappingKey, 'decrypt')(wrapped);
  } catch (error) {
    // Only unreadable data gets the code for a bad wrapped key; other errors pass through
    // unchanged.
    const isUnreadable = error instanceof Refusal && error.code === CKR.ENCRYPTED_DATA_INVALID;
    throw isUnreadable ? new Refusal(CKR.WRAPPED_KEY_INVALID) : error;
  }
  const objectClass = numberOf(template, CKA.CLASS);
  if (objectClass === ObjectClass.PRIVATE_KEY) {
    return makeObject(combine(template, objectClass, parsePrivateKeyInfo(plain)));
  }
  // Also reached when the template names no class, since nothing else tells how to read the plain
  // bytes.
  if (objectClass !== ObjectClass.SECRET_KEY) throw new Refusal(CKR.TEMPLATE_INCONSISTENT);
  return makeObject(combine(template, objectClass, new Map([[CKA.VALUE, plain]])));
}

export function deriveKey(mechanism: MechanismRecord, baseKey: Attributes, template: Attributes): Attributes {
  const secret = deriveSecret(mechanism, baseKey);
  // With a secret of 32 bytes and a VALUE_LEN of 16, bytes 16 to 31 become the key. Without a
  // length the whole secret is used; 0 or more than there is gets refused.
  const length = numberOf(template, CKA.VALUE_LEN) ?? secret.length;
  if (length < 1 || length > secret.length) throw new Refusal(CKR.KEY_SIZE_RANGE);
  // The standard shortens a secret from its start.
  const value = secret.subarray(secret.length - length);
  return makeObject(combine(template, ObjectClass.SECRET_KEY, new Map([[CKA.VALUE, value]])));
}
