import type { RevocationResult } from '../../../common/revocation';
import type { TextKey } from '../../../common/text-key';
import { t } from '../../locales';

/** CRLReason of RFC 5280, section 5.3.1: the certificate may come back into use. */
export const CERTIFICATE_HOLD = 6;

/** @param revocationCode a CRLReason */
export function revoked(source: string, at: Date, revocationCode?: number): RevocationResult {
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
