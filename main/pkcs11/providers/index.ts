import type { ProviderCrypto } from 'webcrypto-core';
import type { Crypto } from '../crypto';
import { Shake128Provider, Shake256Provider } from './shake';

/** One provider for each algorithm that a container offers. */
export function createProviders(_container: Crypto): ProviderCrypto[] {
  return [new Shake128Provider(), new Shake256Provider()];
}
