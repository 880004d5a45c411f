import type { Crypto } from './crypto';

/** The certificates and certificate requests of a token. Nothing is cached. */
export class CertificateStorage {
  constructor(readonly crypto: Crypto) {}
}
