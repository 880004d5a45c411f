import { randomBytes } from 'node:crypto';
import * as core from 'webcrypto-core';
import type { KeyType } from '../../../platform/cryptoki/constants';
import type { AttributeTemplate } from '../../../platform/cryptoki/template';
import type { TokenObject } from '../../../platform/cryptoki/token-object';
import type { Crypto } from '../crypto';
import type { CryptoKey, RequestedAlgorithm } from '../crypto-key';
import type { TemplateRequest } from '../template-builder';

/** What callers may ask of a new key. */
export type KeyRequest = RequestedAlgorithm & { alwaysAuthenticate?: boolean };

/** A key to be made or brought to the token. */
export interface NewKey {
  algorithm: KeyRequest;
  extractable: boolean;
  usages: KeyUsage[];
}

type KeyKind = 'private' | 'public' | 'secret';

/** The first CKA_ID of a new object. */
export function GUID(): Buffer {
  return randomBytes(20);
}

/** The keys of one family on the token: made there, brought there and read from there. */
export abstract class KeyFamily {
  abstract readonly Key: new (
    object: TokenObject,
    algorithm: RequestedAlgorithm,
  ) => CryptoKey;
  /** Said of a key of another class. */
  abstract readonly wrongKey: string;
  protected abstract readonly keyType: KeyType;
  /** The mechanism that makes keys. */
  protected abstract readonly generator: string;
  /** Stands before the token's error when it makes no key; without it the error passes as it is. */
  protected readonly generationError?: string;

  constructor(readonly container: Crypto) {}

  /** The request in the form in which the key carries it. */
  complete(algorithm: KeyRequest): KeyRequest {
    return algorithm;
  }

  abstract generateKey(wanted: NewKey): CryptoKey | CryptoKeyPair;

  /** `format` in lower case. */
  abstract importKey(format: string, data: JsonWebKey | BufferSource, wanted: NewKey): CryptoKey;

  /** `format` in lower case. */
  abstract exportKey(format: string, key: CryptoKey): JsonWebKey | Uint8Array;

  protected abstract defaultLabel(algorithm: KeyRequest): string;

  protected createTemplate(
    action: TemplateRequest['action'],
    type: KeyKind,
    { algorithm, extractable, usages }: NewKey,
    id = GUID(),
  ): AttributeTemplate {
    const label = algorithm.label || this.defaultLabel(algorithm);
    const attributes = { ...algorithm, label, id, extractable, usages };
    const template = this.container.templateBuilder.build({ action, type, attributes });
    return { ...template, keyType: this.keyType };
  }

  /** Brings a key to the token. `parts` are the attributes that hold the key itself. */
  protected createKey(type: KeyKind, parts: AttributeTemplate, wanted: NewKey): CryptoKey {
    const template = { ...this.createTemplate('import', type, wanted), ...parts };
    return new this.Key(this.container.session.create(template).toTyped(), wanted.algorithm);
  }

  protected generate<T>(work: () => T): T {
    try {
      return work();
    } catch (cause) {
      if (!this.generationError || !(cause instanceof Error)) throw cause;
      throw new core.CryptoError(`${this.generationError}\n${cause.message}`, { cause });
    }
  }
}
