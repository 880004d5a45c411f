import * as core from 'webcrypto-core';
import { ObjectClass } from '../../platform/cryptoki/constants';
import type { TokenObject } from '../../platform/cryptoki/token-object';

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

function kindOf(object: TokenObject): keyof typeof KEY_CLASSES | undefined {
  const objectClass = object.class;
  return (['private', 'public', 'secret'] as const).find((kind) => KEY_CLASSES[kind] === objectClass);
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
  ) {
    super();
    const type = kindOf(p11Object);
    if (!type) throw new core.CryptoError(`Wrong incoming session object '${className(p11Object)}'`);
    const optional = p11Object.tryGetAttributes(['label', 'token', 'sensitive', 'extractable']);
    this.type = type;
    this.extractable = type === 'public' || (optional.extractable ?? false);
    this.usages = this.readUsages();
    this.algorithm = {
      ...algorithm,
      label: optional.label ?? '',
      sensitive: type !== 'public' && (optional.sensitive ?? false),
      token: optional.token ?? false,
    };
    this.id = CryptoKey.getID(p11Object);
    if (usages) this.usages = usages;
    this.onAssign();
  }

  static getID(object: TokenObject): string {
    const kind = kindOf(object);
    if (!kind) throw new Error(`Unsupported Object type '${className(object)}'`);
    return [kind, object.handle.toString('hex'), object.getAttribute('id').toString('hex')].join('-');
  }

  get key(): TokenObject {
    return this.p11Object;
  }

  toJSON() {
    const { algorithm, type, usages, extractable } = this;
    return { algorithm, type, usages, extractable };
  }

  /** The last step of construction: subclasses read what their kind adds to `algorithm`. */
  protected onAssign(): void {}

  private readUsages(): KeyUsage[] {
    const allowed = (usages: [flag: boolean, ...names: KeyUsage[]][]) =>
      usages.flatMap(([flag, ...names]) => (flag ? names : []));
    switch (this.type) {
      case 'public': {
        const { encrypt, verify, wrap } = this.p11Object.getAttributes(['encrypt', 'verify', 'wrap']);
        return allowed([
          [encrypt, 'encrypt'],
          [verify, 'verify'],
          [wrap, 'wrapKey'],
        ]);
      }
      case 'private': {
        const names = ['alwaysAuth', 'decrypt', 'derive', 'sign', 'unwrap'] as const;
        const { alwaysAuth, decrypt, derive, sign, unwrap } = this.p11Object.getAttributes([...names]);
        this.alwaysAuthenticate = alwaysAuth;
        return allowed([
          [decrypt, 'decrypt'],
          [derive, 'deriveKey', 'deriveBits'],
          [sign, 'sign'],
          [unwrap, 'unwrapKey'],
        ]);
      }
      case 'secret': {
        const names = ['sign', 'verify', 'encrypt', 'decrypt', 'wrap', 'unwrap', 'derive'] as const;
        const flags = this.p11Object.getAttributes([...names]);
        return allowed([
          [flags.sign, 'sign'],
          [flags.verify, 'verify'],
          [flags.encrypt, 'encrypt'],
          [flags.decrypt, 'decrypt'],
          [flags.wrap, 'wrapKey'],
          [flags.unwrap, 'unwrapKey'],
          [flags.derive, 'deriveKey', 'deriveBits'],
        ]);
      }
    }
  }
}

function className(object: TokenObject): string {
  return ObjectClass[object.class] ?? String(object.class);
}
