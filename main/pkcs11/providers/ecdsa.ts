/*
 * Signs and verifies with ECDSA on the token, taking the mechanism from the hash that the caller
 * names and the key handling from EcCrypto.
 */
import * as core from 'webcrypto-core';
import { digest } from '../digest';
import { EcCrypto } from './ec';
import { type Operation, signatureProvider } from './frame';
import { spellHash } from './hashes';

/** The usages of both EC algorithms. */
export const EC_USAGES: core.ProviderKeyPairUsage = {
  privateKey: ['sign', 'deriveKey', 'deriveBits'],
  publicKey: ['verify'],
};

export class EcdsaProvider extends signatureProvider(core.EcdsaProvider, EcCrypto) {
  override usages = EC_USAGES;
  override namedCurves = core.EcCurves.names;

  protected wc2pk11({ hash }: Algorithm & { hash: Algorithm }): Operation {
    const name = hash.name.toUpperCase();
    // Plain ECDSA signs a finished digest, so a function that computes one in this process goes
    // along.
    return this.crypto.signature(`ECDSA_${spellHash(name)}`, 'ECDSA', (data) => digest(name, data));
  }
}
