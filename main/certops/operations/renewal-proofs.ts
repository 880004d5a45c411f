import type { HksEnrollRecord } from '../../../common/cert-profile';
import type { EnrollStatus } from '../../../common/enums';
import type { RenewRequest } from '../../../common/web-service';
import { BaseCache } from '../../core/cache';
import type { BaseToken } from '../../token/base-token';
import { TokenManager } from '../../token/token-manager';

/** Shows the web service that the old certificate's key is here. */
export type RenewalProof = Omit<RenewRequest, 'enrollmentId'>;

/** A request for the new certificate that somebody has to approve. */
export interface SentRenewal {
  enrollmentId: string;
  csr: string;
  /** CKA_ID of the new key, in hex. */
  keyId: string;
}

interface KeptProof extends RenewalProof {
  tokenHash: string;
  sent?: SentRenewal;
}

/** No certificate can be renewed for longer. */
const LIFETIME_MS = 365 * 86_400_000;

/**
 * By the web service's record of the certificate. On a token with fixed places the new key destroys the old one, which
 * could sign no other try.
 */
const proofs = new BaseCache<KeptProof>('renewalProofs', LIFETIME_MS);

export function getProof(hksCertId: string): RenewalProof | undefined {
  const kept = proofs.get(hksCertId);
  if (!kept) return undefined;
  const { toBeSignedString, signatureBase64, signatureAlgorithm } = kept;
  return { toBeSignedString, signatureBase64, signatureAlgorithm };
}

/** The request that was sent before, with what has become of it by `enrollments`. */
export function findSent(
  hksCertId: string,
  enrollments: readonly HksEnrollRecord[],
): (SentRenewal & { status: EnrollStatus }) | undefined {
  const sent = proofs.get(hksCertId)?.sent;
  const enrollment = enrollments.find(({ id }) => id === sent?.enrollmentId);
  return sent && enrollment && { ...sent, status: enrollment.status };
}

/** False when the proof wouldn't outlive the program: then the old key must stay. */
export function keepProof(
  hksCertId: string,
  { hash: tokenHash }: BaseToken,
  proof: RenewalProof,
  sent?: SentRenewal,
): boolean {
  proofs.set(hksCertId, { ...proof, tokenHash, sent });
  return proofs.save();
}

export function dropProof(hksCertId: string): void {
  if (!proofs.get(hksCertId)) return;
  proofs.remove(hksCertId);
  proofs.save();
}

/** The token on which the certificate is being renewed, while it is there. */
export function findTokenOfProof(hksCertId: string): BaseToken | undefined {
  const kept = proofs.get(hksCertId);
  return kept ? TokenManager.getInstance().getTokenByHash(kept.tokenHash) : undefined;
}
