/*
 * Holds the rules for the attributes of PKCS#11 objects: how a caller's template is checked,
 * completed, compared, changed and kept from being read. A template first becomes a map of checked
 * byte values; for a new object the defaults are then filled in, and later changes are tested
 * against that complete map. Whatever breaks a rule ends in a `Refusal` with the matching CKR
 * code. The sets of secret and fixed attributes build on each other, so an addition to one can
 * reach several rules.
 */
import { attribute } from '../../platform/cryptoki/attribute-table';
import { CKA, CKR, ObjectClass } from '../../platform/cryptoki/constants';
import { ulongBytes } from '../../platform/cryptoki/structures';
import type { Attribute } from '../../platform/cryptoki/types';
import { Refusal } from './refusal';

/** What an object consists of: attribute type to value, in the byte forms of PKCS#11. */
export type Attributes = Map<number, Buffer>;

/**
 * Numbers take eight bytes here on any platform; a value of four bytes is refused.
 */
export const ULONG_SIZE = 8;
/** From here on attribute types belong to the maker of a token. */
const VENDOR_DEFINED = 0x80000000;

export const ulong = (value: number) => ulongBytes(value, ULONG_SIZE);
export const bool = (value: boolean) => Buffer.of(value ? 1 : 0);

function parseUlong(value: Buffer): number {
  if (value.length !== ULONG_SIZE) throw new Refusal(CKR.ATTRIBUTE_VALUE_INVALID);
  return Number(value.readBigUInt64LE());
}

/**
 * Undefined means that the attribute is missing. An empty value is still a Buffer and so goes on
 * to `parseUlong`, which refuses it.
 */
export function numberOf(attributes: Attributes, type: CKA): number | undefined {
  const value = attributes.get(type);
  return value && parseUlong(value);
}

/**
 * A missing or empty value counts as false.
 */
export function isTrue(attributes: Attributes, type: CKA): boolean {
  return attributes.get(type)?.[0] === 1;
}

/** The value of an attribute without which there is no such object. */
export function required(attributes: Attributes, type: CKA): Buffer {
  // An empty value is as good as none here, so a default of `EMPTY` never satisfies this test.
  const value = attributes.get(type);
  if (!value?.length) throw new Refusal(CKR.TEMPLATE_INCOMPLETE);
  return value;
}

/**
 * A type may come twice with the same bytes. The first time `get` gives undefined, which isn't
 * `false`, so only a real contradiction is refused.
 */
export function parseTemplate(template: Attribute[]): Attributes {
  const attributes: Attributes = new Map();
  for (const { type, value } of template) {
    // Both values can't hold, and taking either would hide a mistake of the caller.
    if (attributes.get(type)?.equals(value) === false) throw new Refusal(CKR.TEMPLATE_INCONSISTENT);
    // Types that the table doesn't know have no kind and pass with whatever bytes they bring.
    const kind = KINDS.get(type);
    if (kind === 'boolean' && (value.length !== 1 || value[0]! > 1)) {
      throw new Refusal(CKR.ATTRIBUTE_VALUE_INVALID);
    }
    if (kind === 'number') parseUlong(value);
    // The copy keeps the object unchanged when the caller later writes to its own buffer.
    attributes.set(type, Buffer.from(value));
  }
  return attributes;
}

/**
 * Compares bytes, not meanings. An empty template matches any object, and an attribute that the
 * object lacks never matches.
 */
export function matches(attributes: Attributes, template: Attributes): boolean {
  for (const [type, value] of template) {
    if (!attributes.get(type)?.equals(value)) return false;
  }
  return true;
}

const KINDS = new Map<number, string>(Object.values(attribute).map(({ type, kind }) => [type, kind]));

const USAGES = {
  [ObjectClass.PUBLIC_KEY]: [CKA.ENCRYPT, CKA.VERIFY, CKA.VERIFY_RECOVER, CKA.WRAP, CKA.DERIVE],
  [ObjectClass.PRIVATE_KEY]: [CKA.DECRYPT, CKA.SIGN, CKA.SIGN_RECOVER, CKA.UNWRAP, CKA.DERIVE],
  [ObjectClass.SECRET_KEY]: [
    CKA.ENCRYPT,
    CKA.DECRYPT,
    CKA.SIGN,
    CKA.VERIFY,
    CKA.WRAP,
    CKA.UNWRAP,
    CKA.DERIVE,
  ],
} as const;

/** The numbers of an RSA key, by their names in a JSON web key. */
export const RSA_PUBLIC_PARTS = { n: CKA.MODULUS, e: CKA.PUBLIC_EXPONENT } as const;
/**
 * These values also flow into `SECRETS` and from there into `FIXED`: a part added here is at once
 * withheld and unchangeable.
 */
export const RSA_SECRET_PARTS = {
  d: CKA.PRIVATE_EXPONENT,
  p: CKA.PRIME_1,
  q: CKA.PRIME_2,
  dp: CKA.EXPONENT_1,
  dq: CKA.EXPONENT_2,
  qi: CKA.COEFFICIENT,
} as const;

/**
 * CKA_VALUE is also the content of certificates and data objects, so membership alone doesn't make
 * a value secret; `isWithheld` asks for the class as well.
 */
const SECRETS = new Set<number>([CKA.VALUE, CKA.SEED, ...Object.values(RSA_SECRET_PARTS)]);

export function isKeyWithSecret(attributes: Attributes): boolean {
  const objectClass = numberOf(attributes, CKA.CLASS);
  return objectClass === ObjectClass.PRIVATE_KEY || objectClass === ObjectClass.SECRET_KEY;
}

/** True for an attribute that never leaves the token. A store without login goes by CKA_EXTRACTABLE alone. */
export function isWithheld(attributes: Attributes, type: number, loginRequired: boolean): boolean {
  // A key with SENSITIVE and EXTRACTABLE both true is withheld where login is required and
  // readable where it isn't. Without EXTRACTABLE it is withheld in both cases.
  return (
    SECRETS.has(type) &&
    isKeyWithSecret(attributes) &&
    ((loginRequired && isTrue(attributes, CKA.SENSITIVE)) || !isTrue(attributes, CKA.EXTRACTABLE))
  );
}

const EMPTY = Buffer.alloc(0);

/** Adds what the template leaves open, so that every object answers for all attributes of its class. */
export function addDefaults(attributes: Attributes): Attributes {
  // Works on the map that it gets and returns the same one. After a refusal that map may already
  // hold some defaults, so it shouldn't be used further.
  const objectClass = numberOf(attributes, CKA.CLASS);
  // Never overwrites, so what the caller wants to differ must be set before. One Buffer may end up
  // under several types: replace such values, don't write into them.
  const add = (value: Buffer, ...types: CKA[]) => {
    for (const type of types) if (!attributes.has(type)) attributes.set(type, value);
  };
  // Data objects count as private too unless the template says otherwise.
  const isPublic = objectClass === ObjectClass.CERTIFICATE || objectClass === ObjectClass.PUBLIC_KEY;
  add(bool(false), CKA.TOKEN);
  add(bool(!isPublic), CKA.PRIVATE);
  add(bool(true), CKA.MODIFIABLE);
  add(EMPTY, CKA.LABEL);
  switch (objectClass) {
    case ObjectClass.DATA:
      add(EMPTY, CKA.APPLICATION, CKA.OBJECT_ID, CKA.VALUE);
      return attributes;
    case ObjectClass.CERTIFICATE:
      required(attributes, CKA.CERTIFICATE_TYPE);
      required(attributes, CKA.VALUE);
      add(bool(false), CKA.TRUSTED);
      add(ulong(0), CKA.CERTIFICATE_CATEGORY);
      add(EMPTY, CKA.ID, CKA.SUBJECT, CKA.ISSUER, CKA.SERIAL_NUMBER, CKA.START_DATE, CKA.END_DATE);
      return attributes;
    case ObjectClass.PUBLIC_KEY:
      add(bool(false), CKA.TRUSTED);
      add(EMPTY, CKA.SUBJECT);
      break;
    case ObjectClass.PRIVATE_KEY:
      add(bool(false), CKA.ALWAYS_AUTHENTICATE);
      add(EMPTY, CKA.SUBJECT);
      break;
    case ObjectClass.SECRET_KEY:
      break;
    default:
      throw new Refusal(objectClass === undefined ? CKR.TEMPLATE_INCOMPLETE : CKR.ATTRIBUTE_VALUE_INVALID);
  }
  // Only the three key classes get this far; the others have returned or been refused.
  required(attributes, CKA.KEY_TYPE);
  add(bool(false), ...USAGES[objectClass], CKA.LOCAL);
  add(EMPTY, CKA.ID, CKA.START_DATE, CKA.END_DATE);
  if (objectClass !== ObjectClass.PUBLIC_KEY) {
    // Unless the template loosens this, a new key's secret parts can't be read.
    add(bool(true), CKA.SENSITIVE);
    add(bool(false), CKA.EXTRACTABLE, CKA.WRAP_WITH_TRUSTED, CKA.ALWAYS_SENSITIVE, CKA.NEVER_EXTRACTABLE);
  }
  return attributes;
}

const FIXED = new Set<number>([
  ...SECRETS,
  CKA.CLASS,
  CKA.TOKEN,
  CKA.PRIVATE,
  CKA.MODIFIABLE,
  CKA.CERTIFICATE_TYPE,
  CKA.KEY_TYPE,
  CKA.MODULUS,
  CKA.MODULUS_BITS,
  CKA.PUBLIC_EXPONENT,
  CKA.PUBLIC_KEY_INFO,
  CKA.EC_PARAMS,
  CKA.EC_POINT,
  CKA.PARAMETER_SET,
  CKA.VALUE_LEN,
  CKA.LOCAL,
  CKA.KEY_GEN_MECHANISM,
  CKA.ALWAYS_SENSITIVE,
  CKA.NEVER_EXTRACTABLE,
  CKA.ALWAYS_AUTHENTICATE,
  CKA.TRUSTED,
]);

/** The object with the changes made, or a refusal: what an object is stays, and protection only grows. */
export function change(attributes: Attributes, changes: Attributes): Attributes {
  // Goes by the object as it is now, so a change can't first make it modifiable.
  if (!isTrue(attributes, CKA.MODIFIABLE)) throw new Refusal(CKR.ACTION_PROHIBITED);
  const isData = numberOf(attributes, CKA.CLASS) === ObjectClass.DATA;
  for (const [type, value] of changes) {
    // Repeating the present value is no change and passes even for a fixed attribute.
    if (attributes.get(type)?.equals(value)) continue;
    // EXTRACTABLE may go from 1 to 0 but not back, and SENSITIVE from 0 to 1 but not back.
    const isLoosened =
      (type === CKA.SENSITIVE && value[0] === 0) || (type === CKA.EXTRACTABLE && value[0] === 1);
    // `FIXED` takes in CKA_VALUE through `SECRETS`; without this exception the content of a data
    // object could never be replaced.
    const isOpen = isData && type === CKA.VALUE;
    if (isLoosened || (FIXED.has(type) && !isOpen)) throw new Refusal(CKR.ATTRIBUTE_READ_ONLY);
    // The defaults have given the object its standard attributes, so an absent one doesn't belong
    // to it. Types from 0x80000000 up may be added later.
    if (!attributes.has(type) && type < VENDOR_DEFINED) throw new Refusal(CKR.ATTRIBUTE_TYPE_INVALID);
  }
  // The changes come last and win. The old map stays untouched, so a refusal halfway leaves the
  // object as it was.
  return new Map([...attributes, ...changes]);
}
