import * as core from 'webcrypto-core';
import { KeyType, ObjectClass } from '../../platform/cryptoki/constants';
import type { AttributeName } from '../../platform/cryptoki/template';
import { PrivateKeyObject, PublicKeyObject, type TokenObject } from '../../platform/cryptoki/token-object';

/** What is known of a key beyond the WebCrypto members: where it lies, and what its kind adds. */
interface CryptoKeyAlgorithm extends Algorithm {
  /** CKA_LABEL. */
  label: string;
  /** False for an object that ends with its session. */
  token: boolean;
  sensitive: boolean;
  hash?: Algorithm;
  modulusLength?: number;
  publicExponent?: Uint8Array;
  namedCurve?: string;
  /** Bits of a secret key. */
  length?: number;
}

/** What callers may ask for. The token's own values replace label, token and sensitive. */
export type RequestedAlgorithm = Algorithm & Partial<CryptoKeyAlgorithm>;

/** The classes of key objects, by the name of their kind. */
export const KEY_CLASSES = {
  private: ObjectClass.PRIVATE_KEY,
  public: ObjectClass.PUBLIC_KEY,
  secret: ObjectClass.SECRET_KEY,
} as const;

type KeyKind = keyof typeof KEY_CLASSES;

function kindOf(object: TokenObject): KeyKind | undefined {
  if (object instanceof PrivateKeyObject) return 'private';
  if (object instanceof PublicKeyObject) return 'public';
  const objectClass = object.class;
  return (['private', 'public', 'secret'] as const).find((kind) => KEY_CLASSES[kind] === objectClass);
}

/** What all keys have comes first: some devices stop at the first attribute that a key lacks. */
const COMMON = ['id', 'keyType', 'token', 'label'] as const;
const ATTRIBUTES = {
  private: [
    ...COMMON,
    ...(['sign', 'decrypt', 'unwrap', 'derive', 'sensitive', 'extractable', 'alwaysAuth'] as const),
  ],
  public: [...COMMON, ...(['verify', 'encrypt', 'wrap'] as const)],
  secret: [
    ...COMMON,
    ...(['sign', 'verify', 'encrypt', 'decrypt', 'wrap', 'unwrap', 'derive'] as const),
    ...(['sensitive', 'extractable', 'valueLen'] as const),
  ],
} satisfies Record<KeyKind, AttributeName[]>;
const OF_RSA = ['modulus', 'publicExponent'] as const;
const OF_EC = { private: ['paramsEC'], public: ['paramsEC', 'pointEC'], secret: [] } as const;

type KeyAttribute =
  (typeof ATTRIBUTES)[KeyKind][number] | (typeof OF_RSA)[number] | (typeof OF_EC)['public'][number];

/** What a key object says of itself. */
export type KeyDescription = { kind: KeyKind } & ReturnType<
  typeof TokenObject.prototype.tryGetAttributes<KeyAttribute>
>;

/** In one call where the device takes it: on a full token each one more counts. */
export function describeKey(object: TokenObject): KeyDescription {
  const kind = kindOf(object);
  if (!kind) throw new core.CryptoError(`Wrong incoming session object '${className(object)}'`);
  const read = (names: readonly KeyAttribute[]) => object.tryGetAttributes<KeyAttribute>([...names]);
  let said: ReturnType<typeof read> = {};
  try {
    said = read([...ATTRIBUTES[kind], ...OF_RSA, ...OF_EC[kind]]);
  } catch {
    // What is no refusal fails below too.
  }
  // Over an attribute that a key of this type can't have, some devices refuse the whole call or withhold the others.
  if (said.keyType === undefined) said = read(ATTRIBUTES[kind]);
  const own = { [KeyType.RSA]: OF_RSA, [KeyType.EC]: OF_EC[kind] }[said.keyType ?? -1] ?? [];
  const missing = own.filter((name) => !said[name]);
  return { kind, ...said, ...(missing.length > 0 && read(missing)) };
}

/** A key object of a token as a WebCrypto key. */
export class CryptoKey extends core.CryptoKey {
  declare algorithm: CryptoKeyAlgorithm;
  /** Kind, "-", object handle in hex, "-", CKA_ID in hex: the name of the key in the whole program. */
  id: string;
  /** Private keys only: the token asks for the PIN before each use. */
  alwaysAuthenticate?: boolean;

  /** Given usages replace those that the object allows. */
  constructor(
    readonly p11Object: TokenObject,
    algorithm: RequestedAlgorithm,
    usages?: KeyUsage[],
    /** What the object said when it was read. */
    readonly said = describeKey(p11Object),
  ) {
    super();
    const { kind, id, label = '', token = false, sensitive = false, extractable = false } = said;
    if (!id) throw new Error('The key has no CKA_ID');
    this.type = kind;
    this.extractable = kind === 'public' || extractable;
    if (kind === 'private') this.alwaysAuthenticate = said.alwaysAuth ?? false;
    this.usages = usages ?? allowedUsages(said);
    this.algorithm = { ...algorithm, label, sensitive: kind !== 'public' && sensitive, token };
    this.id = toKeyId(kind, p11Object, id);
    this.onAssign(said);
  }

  static getID(object: TokenObject): string {
    const kind = kindOf(object);
    if (!kind) throw new Error(`Unsupported Object type '${className(object)}'`);
    return toKeyId(kind, object, object.getAttribute('id'));
  }

  get key(): TokenObject {
    return this.p11Object;
  }

  toJSON() {
    const { algorithm, type, usages, extractable } = this;
    return { algorithm, type, usages, extractable };
  }

  /** The last step of construction: subclasses take what their kind adds to `algorithm`. */
  protected onAssign(_said: KeyDescription): void {}
}

function toKeyId(kind: KeyKind, { handle }: TokenObject, ckaId: Buffer): string {
  return [kind, handle.toString('hex'), ckaId.toString('hex')].join('-');
}

function allowedUsages(said: KeyDescription): KeyUsage[] {
  const names: [flag: boolean | undefined, ...names: KeyUsage[]][] = [
    [said.encrypt, 'encrypt'],
    [said.decrypt, 'decrypt'],
    [said.derive, 'deriveKey', 'deriveBits'],
    [said.sign, 'sign'],
    [said.verify, 'verify'],
    [said.wrap, 'wrapKey'],
    [said.unwrap, 'unwrapKey'],
  ];
  return names.flatMap(([flag, ...usages]) => (flag ? usages : []));
}

function className(object: TokenObject): string {
  return ObjectClass[object.class] ?? String(object.class);
}
