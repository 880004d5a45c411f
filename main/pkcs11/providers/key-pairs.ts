import * as core from 'webcrypto-core';
import { MechanismEnum } from '../../../platform/cryptoki/constants';
import type { MechanismParams } from '../../../platform/cryptoki/mechanism-record';
import type { AttributeTemplate } from '../../../platform/cryptoki/template';
import type { CryptoKey } from '../crypto-key';
import { toBytes } from './bytes';
import type { Operation } from './frame';
import { GUID, KeyFamily, type KeyRequest, type NewKey } from './key-family';

/** Key pairs. Inside, every form of a key goes through its JSON web key. */
export abstract class KeyPairs extends KeyFamily {
  /** "EC" or "RSA": the default label, and the family's name in errors. */
  protected abstract readonly family: string;
  protected abstract readonly importFormats: string;
  protected abstract readonly exportFormats: string;

  abstract exportJwkPublicKey(key: CryptoKey): JsonWebKey;
  abstract exportJwkPrivateKey(key: CryptoKey): JsonWebKey;
  abstract spki2jwk(raw: Uint8Array): JsonWebKey;
  abstract jwk2spki(jwk: JsonWebKey): Uint8Array;
  abstract pkcs2jwk(raw: Uint8Array): JsonWebKey;
  abstract jwk2pkcs(jwk: JsonWebKey): Uint8Array;
  protected abstract jwk2raw(jwk: JsonWebKey): Uint8Array;

  /** What the public template of a new pair says of the keys wanted. */
  protected abstract describePair(algorithm: KeyRequest): AttributeTemplate;
  /** The attributes that hold the key. */
  protected abstract publicParts(jwk: JsonWebKey, algorithm: KeyRequest): AttributeTemplate;
  protected abstract privateParts(jwk: JsonWebKey, algorithm: KeyRequest): AttributeTemplate;

  generateKey(wanted: NewKey): CryptoKeyPair {
    const { algorithm } = wanted;
    const id = GUID();
    const publicTemplate = {
      ...this.createTemplate('generate', 'public', wanted, id),
      ...this.describePair(algorithm),
    };
    const privateTemplate = this.createTemplate('generate', 'private', wanted, id);
    const { publicKey, privateKey } = this.generate(() =>
      this.container.session.generateKeyPair(this.generator, publicTemplate, privateTemplate),
    );
    return { publicKey: new this.Key(publicKey, algorithm), privateKey: new this.Key(privateKey, algorithm) };
  }

  /** A JSON web key with `d` is a private one, whatever else it holds. */
  importKey(format: string, data: JsonWebKey | BufferSource, wanted: NewKey): CryptoKey {
    const { algorithm } = wanted;
    const jwk = this.toJwk(format, data, algorithm);
    return jwk.d
      ? this.createKey('private', this.privateParts(jwk, algorithm), wanted)
      : this.createKey('public', this.publicParts(jwk, algorithm), wanted);
  }

  exportKey(format: string, key: CryptoKey): JsonWebKey | Uint8Array {
    switch (format) {
      case 'jwk':
        return key.type === 'private' ? this.exportJwkPrivateKey(key) : this.exportJwkPublicKey(key);
      case 'pkcs8':
        return this.jwk2pkcs(this.exportJwkPrivateKey(key));
      case 'spki':
        return this.jwk2spki(this.exportJwkPublicKey(key));
      case 'raw':
        return this.jwk2raw(this.exportJwkPublicKey(key));
      default:
        throw new core.OperationError(`format: Must be ${this.exportFormats}`);
    }
  }

  /**
   * A signature with the hash in the mechanism, or else with the raw mechanism over what `hashed` makes of the
   * data. Where a slot has both, the later one in its list counts.
   */
  signature(
    combined: keyof typeof MechanismEnum,
    raw: keyof typeof MechanismEnum,
    hashed: (data: Uint8Array) => Uint8Array,
    params?: MechanismParams,
  ): Operation {
    const name = this.getAlgorithm(combined, raw);
    return { mechanism: { name, params }, ...(name === raw && { encode: hashed }) };
  }

  protected defaultLabel(): string {
    return this.family;
  }

  /** From a form that only some families have. */
  protected raw2jwk(_raw: Uint8Array, _algorithm: KeyRequest): JsonWebKey {
    throw this.wrongImportFormat();
  }

  /** The last of the names in the slot's list. */
  private getAlgorithm(...names: (keyof typeof MechanismEnum)[]): keyof typeof MechanismEnum {
    const { lib, handle } = this.container.session.slot;
    const offered = lib.C_GetMechanismList(handle);
    const last = offered.findLast((mechanism) => names.some((name) => MechanismEnum[name] === mechanism));
    const found = names.find((name) => MechanismEnum[name] === last);
    if (!found) throw new Error(`Cannot get PKCS11 ${this.family} mechanism by name '${names[0]}'`);
    return found;
  }

  private toJwk(format: string, data: JsonWebKey | BufferSource, algorithm: KeyRequest): JsonWebKey {
    switch (format) {
      case 'jwk':
        return data as JsonWebKey;
      case 'spki':
        return this.spki2jwk(toBytes(data as BufferSource));
      case 'pkcs8':
        return this.pkcs2jwk(toBytes(data as BufferSource));
      case 'raw':
        return this.raw2jwk(toBytes(data as BufferSource), algorithm);
      default:
        throw this.wrongImportFormat();
    }
  }

  private wrongImportFormat(): Error {
    return new core.OperationError(`format: Must be ${this.importFormats}`);
  }
}
