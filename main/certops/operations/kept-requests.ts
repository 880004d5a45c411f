import { createHash } from 'node:crypto';
import type { CertProfileRecord } from '../../../common/cert-profile';
import { BaseCache, type Cached } from '../../core/cache';
import type { KeyRequest } from './key-request';

/** What the program remembers of its requests for new certificates until these have come. */

/** A request for a new certificate that hasn't come yet. Its key waits on the token, or comes with it. */
export interface SentRequest {
  enrollmentId: string;
  profileId: string;
  userId?: string;
  tokenHash: string;
  csr: string;
  /** Empty where the web service makes the key. */
  keyId: string;
  /** Tells what it asks for. */
  digest: string;
}

/** Nobody takes longer to approve one. */
const LIFETIME_MS = 365 * 86_400_000;

const sent = new BaseCache<SentRequest>('sentRequests', LIFETIME_MS);

export const getSentRequests = (): Cached<SentRequest>[] => sent.getAll();

export function keepRequest(
  profile: CertProfileRecord,
  { token, csr, keyId }: KeyRequest,
  known: Pick<SentRequest, 'enrollmentId' | 'userId'>,
  contents: unknown,
): void {
  const request = { ...known, profileId: profile.id, tokenHash: token.hash, csr, keyId };
  sent.set(known.enrollmentId, { ...request, digest: toDigest(contents) });
  sent.save();
}

export function forgetRequest(enrollmentId: string): void {
  if (!sent.get(enrollmentId)) return;
  sent.remove(enrollmentId);
  sent.save();
}

export const toDigest = (contents: unknown) =>
  createHash('sha256').update(JSON.stringify(contents)).digest('base64');
