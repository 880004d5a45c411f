import { BaseCache } from '../core/cache';
import { once } from '../core/once';

/** A certificate's value as some token gave it: reading it from hardware is slow. */
interface CachedCertificate {
  /** Base64 of the DER. */
  pem: string;
  /** Object id of its private key, or empty. */
  key: string;
}

/** One for all tokens; entries never expire. `ops/read-certificate.ts` makes their ids. */
export class X509Cache extends BaseCache<CachedCertificate> {
  static readonly getInstance = once(() => new X509Cache('x509cache'));
}
