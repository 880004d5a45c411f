// biome-ignore-all lint/suspicious/noDuplicateEnumValues: the standard gives some numbers several names

export { MechanismEnum } from './mechanism-enum';
export { CKR } from './return-values';

/**
 * The numbers of PKCS#11 3.2. The enumerations answer a name with its number and a number with its name;
 * where names share a number, the last one names it.
 */

/** Object classes (CKO_). */
export enum ObjectClass {
  DATA = 0x0,
  CERTIFICATE = 0x1,
  PUBLIC_KEY = 0x2,
  PRIVATE_KEY = 0x3,
  SECRET_KEY = 0x4,
  HW_FEATURE = 0x5,
  DOMAIN_PARAMETERS = 0x6,
  MECHANISM = 0x7,
  OTP_KEY = 0x8,
}

/** Key types (CKK_). */
export enum KeyType {
  RSA = 0x0,
  DSA = 0x1,
  DH = 0x2,
  ECDSA = 0x3,
  EC = 0x3,
  X9_42_DH = 0x4,
  KEA = 0x5,
  GENERIC_SECRET = 0x10,
  RC2 = 0x11,
  RC4 = 0x12,
  DES = 0x13,
  DES2 = 0x14,
  DES3 = 0x15,
  CAST = 0x16,
  CAST3 = 0x17,
  CAST5 = 0x18,
  CAST128 = 0x18,
  RC5 = 0x19,
  IDEA = 0x1a,
  SKIPJACK = 0x1b,
  BATON = 0x1c,
  JUNIPER = 0x1d,
  CDMF = 0x1e,
  AES = 0x1f,
  GOSTR3410 = 0x30,
  GOSTR3411 = 0x31,
  GOST28147 = 0x32,
  BLOWFISH = 0x20,
  TWOFISH = 0x21,
  SECURID = 0x22,
  HOTP = 0x23,
  ACTI = 0x24,
  CAMELLIA = 0x25,
  ARIA = 0x26,
  ML_DSA = 0x4a,
  ML_KEM = 0x49,
  SLH_DSA = 0x4b,
  XMSS = 0x47,
  XMSSMT = 0x48,
  VENDOR_DEFINED = 0x80000000,
}

/** The mechanism that makes a key, or key pair, of the named kind. */
export enum KeyGenMechanism {
  AES = 0x1080,
  RSA = 0x0,
  RSA_X9_31 = 0xa,
  DSA = 0x10,
  DH_PKCS = 0x20,
  DH_X9_42 = 0x30,
  GOSTR3410 = 0x1200,
  GOST28147 = 0x1220,
  RC2 = 0x100,
  RC4 = 0x110,
  DES = 0x120,
  DES2 = 0x130,
  SECURID = 0x280,
  ACTI = 0x2a1,
  CAST = 0x300,
  CAST3 = 0x310,
  CAST5 = 0x320,
  CAST128 = 0x320,
  RC5 = 0x330,
  IDEA = 0x340,
  GENERIC_SECRET = 0x350,
  SSL3_PRE_MASTER = 0x370,
  CAMELLIA = 0x550,
  ARIA = 0x560,
  SKIPJACK = 0x1000,
  KEA = 0x1010,
  BATON = 0x1030,
  ECDSA = 0x1040,
  EC = 0x1040,
  JUNIPER = 0x1060,
  TWOFISH = 0x1092,
  XMSS = 0x4034,
  XMSSMT = 0x4035,
  ML_KEM = 0xf,
  ML_DSA = 0x1c,
  SLH_DSA = 0x2d,
}

/** What a mechanism can do: CKF_ bits of CK_MECHANISM_INFO. */
export enum MechanismFlag {
  HW = 0x1,
  MESSAGE_ENCRYPT = 0x2,
  MESSAGE_DECRYPT = 0x4,
  MESSAGE_SIGN = 0x8,
  MESSAGE_VERIFY = 0x10,
  MULTI_MESSAGE = 0x20,
  FIND_OBJECTS = 0x40,
  ENCRYPT = 0x100,
  DECRYPT = 0x200,
  DIGEST = 0x400,
  SIGN = 0x800,
  SIGN_RECOVER = 0x1000,
  VERIFY = 0x2000,
  VERIFY_RECOVER = 0x4000,
  GENERATE = 0x8000,
  GENERATE_KEY_PAIR = 0x10000,
  WRAP = 0x20000,
  UNWRAP = 0x40000,
  DERIVE = 0x80000,
  ENCAPSULATE = 0x10000000,
  DECAPSULATE = 0x20000000,
}

/** Mask generation functions (CKG_). */
export enum RsaMgf {
  MGF1_SHA1 = 0x1,
  MGF1_SHA224 = 0x5,
  MGF1_SHA256 = 0x2,
  MGF1_SHA384 = 0x3,
  MGF1_SHA512 = 0x4,
  MGF1_SHA3_224 = 0x6,
  MGF1_SHA3_256 = 0x7,
  MGF1_SHA3_384 = 0x8,
  MGF1_SHA3_512 = 0x9,
}

/** Key derivation functions of ECDH (CKD_). */
export enum EcKdf {
  NULL = 0x1,
  SHA1 = 0x2,
  SHA224 = 0x5,
  SHA256 = 0x6,
  SHA384 = 0x7,
  SHA512 = 0x8,
}

/** Attribute types that have a part in the code. ./attribute-table names all that tokens can be asked for. */
export enum CKA {
  CLASS = 0x0,
  TOKEN = 0x1,
  PRIVATE = 0x2,
  LABEL = 0x3,
  APPLICATION = 0x10,
  VALUE = 0x11,
  OBJECT_ID = 0x12,
  CERTIFICATE_TYPE = 0x80,
  ISSUER = 0x81,
  SERIAL_NUMBER = 0x82,
  TRUSTED = 0x86,
  CERTIFICATE_CATEGORY = 0x87,
  KEY_TYPE = 0x100,
  SUBJECT = 0x101,
  ID = 0x102,
  SENSITIVE = 0x103,
  ENCRYPT = 0x104,
  DECRYPT = 0x105,
  WRAP = 0x106,
  UNWRAP = 0x107,
  SIGN = 0x108,
  SIGN_RECOVER = 0x109,
  VERIFY = 0x10a,
  VERIFY_RECOVER = 0x10b,
  DERIVE = 0x10c,
  START_DATE = 0x110,
  END_DATE = 0x111,
  MODULUS = 0x120,
  MODULUS_BITS = 0x121,
  PUBLIC_EXPONENT = 0x122,
  PRIVATE_EXPONENT = 0x123,
  PRIME_1 = 0x124,
  PRIME_2 = 0x125,
  EXPONENT_1 = 0x126,
  EXPONENT_2 = 0x127,
  COEFFICIENT = 0x128,
  PUBLIC_KEY_INFO = 0x129,
  VALUE_LEN = 0x161,
  EXTRACTABLE = 0x162,
  LOCAL = 0x163,
  NEVER_EXTRACTABLE = 0x164,
  ALWAYS_SENSITIVE = 0x165,
  KEY_GEN_MECHANISM = 0x166,
  MODIFIABLE = 0x170,
  EC_PARAMS = 0x180,
  EC_POINT = 0x181,
  ALWAYS_AUTHENTICATE = 0x202,
  WRAP_WITH_TRUSTED = 0x210,
  PARAMETER_SET = 0x61d,
  SEED = 0x637,
}

/** User types. */
export enum CKU {
  SO = 0x0,
  USER = 0x1,
  CONTEXT_SPECIFIC = 0x2,
}

/** Certificate types. */
export enum CKC {
  X_509 = 0x0,
  X_509_ATTR_CERT = 0x1,
  WTLS = 0x2,
}

/** Session states. */
export enum CKS {
  RO_PUBLIC_SESSION = 0x0,
  RO_USER_FUNCTIONS = 0x1,
  RW_PUBLIC_SESSION = 0x2,
  RW_USER_FUNCTIONS = 0x3,
  RW_SO_FUNCTIONS = 0x4,
}

/** How much chance a post-quantum signature takes in. */
export enum CKH {
  HEDGE_PREFERRED = 0x0,
  HEDGE_REQUIRED = 0x1,
  DETERMINISTIC_REQUIRED = 0x2,
}

/** Parameter sets. Each key type counts its own from 1. */
export const CKP = {
  ML_DSA_44: 0x1,
  ML_DSA_65: 0x2,
  ML_DSA_87: 0x3,
  SLH_DSA_SHA2_128S: 0x1,
  SLH_DSA_SHAKE_128S: 0x2,
  SLH_DSA_SHA2_128F: 0x3,
  SLH_DSA_SHAKE_128F: 0x4,
  SLH_DSA_SHA2_192S: 0x5,
  SLH_DSA_SHAKE_192S: 0x6,
  SLH_DSA_SHA2_192F: 0x7,
  SLH_DSA_SHAKE_192F: 0x8,
  SLH_DSA_SHA2_256S: 0x9,
  SLH_DSA_SHAKE_256S: 0xa,
  SLH_DSA_SHA2_256F: 0xb,
  SLH_DSA_SHAKE_256F: 0xc,
} as const;

/** Flags of slots, tokens and sessions, each in its own structure. */
export const CKF = {
  TOKEN_PRESENT: 0x1,
  REMOVABLE_DEVICE: 0x2,
  HW_SLOT: 0x4,
  LOGIN_REQUIRED: 0x4,
  CLOCK_ON_TOKEN: 0x40,
  TOKEN_INITIALIZED: 0x400,
  USER_PIN_FINAL_TRY: 0x20000,
  USER_PIN_LOCKED: 0x40000,
  SO_PIN_FINAL_TRY: 0x200000,
  SO_PIN_LOCKED: 0x400000,
  USER_PIN_INITIALIZED: 0x8,
  RW_SESSION: 0x2,
  SERIAL_SESSION: 0x4,
} as const;

/** CKZ_DATA_SPECIFIED: the label of an OAEP parameter is given as bytes. */
export const CKZ_DATA_SPECIFIED = 1;
