/*
 * Lists the provider classes and makes new instances of them on every call. Those in the list are
 * bound to the container that is passed in, while the two SHAKE providers take no argument and so
 * know nothing of it.
 */
import type { ProviderCrypto } from 'webcrypto-core';
import type { Crypto } from '../crypto';
import { AesCbcProvider, AesEcbProvider, AesGcmProvider } from './aes';
import { EcdhProvider } from './ecdh';
import { EcdsaProvider } from './ecdsa';
import { HmacProvider } from './hmac';
import { RsaOaepProvider } from './rsa-oaep';
import { RsaPssProvider, RsaSsaProvider } from './rsa-signatures';
import { Sha1Provider, Sha256Provider, Sha384Provider, Sha512Provider } from './sha';
import { Shake128Provider, Shake256Provider } from './shake';

const ON_TOKEN = [
  AesCbcProvider,
  AesEcbProvider,
  AesGcmProvider,
  RsaSsaProvider,
  RsaPssProvider,
  RsaOaepProvider,
  EcdsaProvider,
  EcdhProvider,
  Sha1Provider,
  Sha256Provider,
  Sha384Provider,
  Sha512Provider,
  HmacProvider,
];

/** One provider for each algorithm that a container offers. */
export function createProviders(container: Crypto): ProviderCrypto[] {
  // A class in the list must be constructible from the container alone.
  const onToken = ON_TOKEN.map((Provider) => new Provider(container));
  return [...onToken, new Shake128Provider(), new Shake256Provider()];
}
