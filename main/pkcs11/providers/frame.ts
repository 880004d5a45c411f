import type * as core from 'webcrypto-core';
import type { MechanismType } from '../../../platform/cryptoki/mechanism-record';
import { alwaysAuthenticate } from '../always-authenticate';
import type { Crypto } from '../crypto';
import type { CryptoKey, RequestedAlgorithm } from '../crypto-key';
import { toArrayBuffer, toBytes } from './bytes';
import type { KeyFamily } from './key-family';

/**
 * The frames in which all providers run. Each function takes a base provider of the WebCrypto core, whose
 * checks of names, parameters and usages stay, and gives a class whose operations run on the token.
 */

/** The mechanism of one operation, and what this process does around it. */
export interface Operation {
  mechanism: MechanismType;
  /** Makes of the caller's data what the token signs or encrypts. */
  encode?: (data: Uint8Array) => Uint8Array;
  /** Takes the caller's data out of what the token decrypted. */
  decode?: (data: Uint8Array) => Uint8Array;
}

type Base<P> = abstract new () => P;
type OnToken<P> = abstract new (container: Crypto) => P;

/** New keys, and keys in and out. */
export function keyProvider<P extends core.ProviderCrypto, F extends KeyFamily>(
  BaseProvider: Base<P>,
  Family: new (container: Crypto) => F,
) {
  abstract class KeyProvider extends (BaseProvider as Base<core.ProviderCrypto>) {
    readonly crypto: F;

    constructor(readonly container: Crypto) {
      super();
      this.crypto = new Family(container);
    }

    override checkCryptoKey(key: globalThis.CryptoKey, usage?: KeyUsage): void {
      super.checkCryptoKey(key, usage);
      if (!(key instanceof this.crypto.Key)) throw new TypeError(this.wrongKey());
    }

    override async onGenerateKey(
      algorithm: RequestedAlgorithm,
      extractable: boolean,
      usages: KeyUsage[],
    ): Promise<CryptoKey | CryptoKeyPair> {
      const request = this.crypto.complete({ ...algorithm, name: this.name });
      return this.crypto.generateKey({ algorithm: request, extractable, usages });
    }

    override async onImportKey(
      format: string,
      data: JsonWebKey | BufferSource,
      algorithm: RequestedAlgorithm,
      extractable: boolean,
      usages: KeyUsage[],
    ): Promise<CryptoKey> {
      const request = this.crypto.complete({ ...algorithm, name: this.name });
      const wanted = { algorithm: request, extractable, usages };
      return this.crypto.importKey(format.toLowerCase(), data, wanted);
    }

    override async onExportKey(format: string, key: CryptoKey): Promise<JsonWebKey | ArrayBuffer> {
      const exported = this.crypto.exportKey(format.toLowerCase(), key);
      return exported instanceof Uint8Array ? toArrayBuffer(exported) : exported;
    }

    protected wrongKey(): string {
      return this.crypto.wrongKey;
    }
  }
  return KeyProvider as unknown as OnToken<P & KeyProvider>;
}

export function signatureProvider<P extends core.ProviderCrypto, F extends KeyFamily>(
  BaseProvider: Base<P>,
  Family: new (container: Crypto) => F,
) {
  abstract class SignatureProvider extends keyProvider(BaseProvider as Base<core.ProviderCrypto>, Family) {
    /** The same for signing and for checking. */
    protected abstract wc2pk11(algorithm: Algorithm, key: CryptoKey): Operation;

    override async onSign(algorithm: Algorithm, key: CryptoKey, data: ArrayBuffer): Promise<ArrayBuffer> {
      const { mechanism, encode = asIs } = this.wc2pk11(algorithm, key);
      const input = encode(toBytes(data));
      const operation = this.container.session.createSign(mechanism, key.key);
      return toArrayBuffer(await finish(operation, input, key, this.container));
    }

    override async onVerify(
      algorithm: Algorithm,
      key: CryptoKey,
      signature: ArrayBuffer,
      data: ArrayBuffer,
    ): Promise<boolean> {
      const { mechanism, encode = asIs } = this.wc2pk11(algorithm, key);
      const input = encode(toBytes(data));
      return this.container.session.createVerify(mechanism, key.key).once(input, toBytes(signature));
    }
  }
  return SignatureProvider as unknown as OnToken<P & SignatureProvider>;
}

export function cipherProvider<P extends core.ProviderCrypto, F extends KeyFamily>(
  BaseProvider: Base<P>,
  Family: new (container: Crypto) => F,
) {
  abstract class CipherProvider extends keyProvider(BaseProvider as Base<core.ProviderCrypto>, Family) {
    /** The same for both directions. */
    protected abstract wc2pk11(algorithm: Algorithm, key: CryptoKey, data: Uint8Array): Operation;

    override async onEncrypt(algorithm: Algorithm, key: CryptoKey, data: ArrayBuffer): Promise<ArrayBuffer> {
      const plain = toBytes(data);
      const { mechanism, encode = asIs } = this.wc2pk11(algorithm, key, plain);
      const input = encode(plain);
      return toArrayBuffer(this.container.session.createCipher(mechanism, key.key).once(input));
    }

    override async onDecrypt(algorithm: Algorithm, key: CryptoKey, data: ArrayBuffer): Promise<ArrayBuffer> {
      const input = toBytes(data);
      const { mechanism, decode = asIs } = this.wc2pk11(algorithm, key, input);
      const operation = this.container.session.createDecipher(mechanism, key.key);
      return toArrayBuffer(decode(await finish(operation, input, key, this.container)));
    }
  }
  return CipherProvider as unknown as OnToken<P & CipherProvider>;
}

const asIs = (data: Uint8Array) => data;

/** Hands the data to an operation that has started, after the PIN where the key asks for it each time. */
async function finish(
  operation: { once(data: Uint8Array): Buffer },
  data: Uint8Array,
  key: CryptoKey,
  container: Crypto,
): Promise<Buffer> {
  // Other keys don't wait: while they did, another caller could start an operation, and a session has only one.
  if (key.alwaysAuthenticate) {
    try {
      await alwaysAuthenticate(key, container);
    } catch (error) {
      try {
        operation.once(data);
      } catch {
        // Left open, the operation would refuse the next. The token has refused the data, and that ends it too.
      }
      throw error;
    }
  }
  return operation.once(data);
}
