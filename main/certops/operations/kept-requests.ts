import { createHash } from 'node:crypto';
import type { CertProfileRecord, HksEnrollRecord } from '../../../common/cert-profile';
import { BaseCache, type Cached } from '../../core/cache';
import type { KeyRequest } from './key-request';
import { isRenewal } from './renewal-proofs';
import { findUnheard, listEarlier, type Unheard } from './unheard-requests';

/** What the program remembers of its requests for new certificates until these have come. */

/** A request for a new certificate that hasn't come yet. Its key waits on the token, or comes with it. */
export interface SentRequest {
  /** Until the web service has answered, a name of the program's own. */
  enrollmentId: string;
  profileId: string;
  userId?: string;
  tokenHash: string;
  csr: string;
  /** Empty where the web service makes the key. */
  keyId: string;
  /** Tells what it asks for. */
  digest: string;
  /** As long as its own id isn't known. */
  earlier?: Unheard['earlier'];
  /** Its answer got lost, so whoever has asked for it thinks that it has failed. */
  isUnheard?: boolean;
}

/** Nobody takes longer to approve one. */
const LIFETIME_MS = 365 * 86_400_000;

const sent = new BaseCache<SentRequest>('sentRequests', LIFETIME_MS);

export const getSentRequests = (): Cached<SentRequest>[] => sent.getAll();

/** By its text. */
export const toName = (csr: string): string => `unanswered-${toDigest(csr)}`;

/**
 * Before the request is sent, where somebody has to approve it: should its answer get lost, he may approve it all the
 * same. Doesn't wait for the web service.
 */
export async function expectAnswer(
  profile: CertProfileRecord,
  request: KeyRequest,
  userId: string | undefined,
  contents: unknown,
): Promise<void> {
  if (!profile.policy.manualApproval) return;
  const { earlier } = await listEarlier(profile.id);
  keepRequest(profile, request, { enrollmentId: toName(request.csr), userId, earlier }, contents);
}

export function keepRequest(
  profile: CertProfileRecord,
  { token, csr, keyId }: KeyRequest,
  known: Pick<SentRequest, 'enrollmentId' | 'userId' | 'earlier'>,
  contents: unknown,
): void {
  sent.remove(toName(csr));
  const request = { ...known, profileId: profile.id, tokenHash: token.hash, csr, keyId };
  sent.set(known.enrollmentId, { ...request, digest: toDigest(contents) });
  sent.save();
}

export function forgetRequest(enrollmentId: string): void {
  if (!sent.get(enrollmentId)) return;
  sent.remove(enrollmentId);
  sent.save();
}

/** Gives the requests whose answers got lost their ids. Looks only once: the next new one can be that of another computer. */
export function findUnanswered(enrollments: readonly HksEnrollRecord[]): void {
  for (const { earlier, enrollmentId: name, cachedDate: _, ...request } of sent.getAll()) {
    if (!earlier) continue;
    const isKnown = (id: string) => sent.get(id) !== null || isRenewal(id);
    const found = findUnheard({ profileId: request.profileId, earlier }, enrollments, isKnown);
    sent.remove(name);
    if (found) sent.set(found.id, { ...request, enrollmentId: found.id, isUnheard: true });
    sent.save();
  }
}

export const toDigest = (contents: unknown) =>
  createHash('sha256').update(JSON.stringify(contents)).digest('base64');
