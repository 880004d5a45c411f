import { Enumerated } from 'asn1js';
import type { RevocationResult } from '../../../common/revocation';
import type { TextKey } from '../../../common/text-key';
import { t } from '../../locales';

/** CRLReason of RFC 5280, section 5.3.1: the certificate may come back into use. */
export const CERTIFICATE_HOLD = 6;

/** @param reason a CRLReason, if any */
export function revoked(source: string, at: Date, reason: unknown): RevocationResult {
  const revocationCode = reason instanceof Enumerated ? reason.valueBlock.valueDec : undefined;
  return {
    source,
    result: revocationCode === CERTIFICATE_HOLD ? 'suspended' : 'revoked',
    revocationTime: at.toISOString(),
    ...(revocationCode !== undefined && { revocationCode }),
  };
}

/** The certificate names no such source. */
export function unavailable(source: string, reason: TextKey): RevocationResult {
  return { source, result: 'unavailable', error: t(reason) };
}

/** The source gave no verdict. */
export function failed(source: string, reason: TextKey): RevocationResult {
  return { source, result: 'error', error: t(reason) };
}
