import { isRecord } from '../../../common/is-record';

/** The digests with which RSA and EC keys sign. The signers have no SHA-224, though its mechanisms exist. */
export const SIGNING_DIGESTS = [
  'SHA1',
  'SHA256',
  'SHA384',
  'SHA512',
  'SHA3_224',
  'SHA3_256',
  'SHA3_384',
  'SHA3_512',
] as const;

/** Those that certificates and requests may name. */
export const DIGESTS = ['SHA224', ...SIGNING_DIGESTS] as const;

export type SigningDigest = (typeof SIGNING_DIGESTS)[number];

/** Whether the caller has hashed the data already. Only the boolean counts, not its text. */
export function isHashSkipped(options: unknown): boolean {
  return isRecord(options) && options.skiphash === true;
}
