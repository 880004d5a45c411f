import type { Crypto } from './crypto';

/** The key objects of a token. Nothing is cached. */
export class KeyStorage {
  constructor(readonly crypto: Crypto) {}
}
