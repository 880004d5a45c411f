import { createHash } from 'node:crypto';
import { isWaiting } from '../../../common/cert-ops-result';
import type { CertProfileRecord, HksEnrollRecord } from '../../../common/cert-profile';
import { EnrollStatus } from '../../../common/enums';
import { BaseCache, type Cached } from '../../core/cache';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { HksCertManager } from '../../server/records/hks-cert-manager';
import { HksEnrollManager } from '../../server/records/hks-enroll-manager';
import type { BaseToken } from '../../token/base-token';
import { TokenManager } from '../../token/token-manager';
import { comesOnce } from './escrow-request';
import { type KeyRequest, toRequest } from './key-request';
import type { Matter } from './offers';
import type { AllRecords } from './profile-checks';
import { isRenewal } from './renewal-proofs';
import { isMissing } from './resume-check';

const log = Logger.getLogger('CertEnrollImpl');

/** A request for a new certificate that hasn't come yet. Its key waits on the token, or comes with it. */
interface SentRequest {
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
  /** The ids of the profile's requests from before this one, as long as its own isn't known. */
  earlier?: string[];
  /** Its answer got lost, so whoever has asked for it thinks that it has failed. */
  isUnheard?: boolean;
}

/** Nobody takes longer to approve one. */
const LIFETIME_MS = 365 * 86_400_000;

/** Of the web service, which may have stopped answering long before. */
const LONGEST_WORK_MS = 3_600_000;

const sent = new BaseCache<SentRequest>('sentRequests', LIFETIME_MS);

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
  const known = await HksEnrollManager.getInstance()._getAll();
  const earlier = known.filter(({ certProfileId }) => certProfileId === profile.id).map(({ id }) => id);
  keepRequest(profile, request, { enrollmentId: toName(request.csr), userId, earlier }, contents);
}

export function keepRequest(
  profile: CertProfileRecord,
  { token, csr, keyId }: KeyRequest,
  known: Pick<SentRequest, 'enrollmentId' | 'userId' | 'earlier'>,
  contents: unknown,
): void {
  sent.remove(toName(csr));
  const digest = toDigest(contents);
  sent.set(known.enrollmentId, {
    ...known,
    profileId: profile.id,
    tokenHash: token.hash,
    csr,
    keyId,
    digest,
  });
  sent.save();
}

export function forgetRequest(enrollmentId: string): void {
  if (!sent.get(enrollmentId)) return;
  sent.remove(enrollmentId);
  sent.save();
}

/**
 * Gives the requests whose answers got lost their ids: each is the one that is new. Looks only once, for the next new one
 * can be that of another computer.
 */
function findUnanswered(enrollments: readonly HksEnrollRecord[]): void {
  for (const { earlier, enrollmentId: name, cachedDate: _, ...request } of sent.getAll()) {
    if (!earlier) continue;
    const added = enrollments.filter(({ id, certProfileId, status }) => {
      const isOpen = isWaiting(status) || status === EnrollStatus.READY;
      const isKnown = earlier.includes(id) || sent.get(id) || isRenewal(id);
      return certProfileId === request.profileId && isOpen && !isKnown;
    });
    sent.remove(name);
    const [{ id } = { id: '' }] = added;
    if (added.length === 1) sent.set(id, { ...request, enrollmentId: id, isUnheard: true });
    sent.save();
  }
}

/** What has become of a request. */
type RequestState =
  /** Its token or the web service says nothing of it. */
  | 'unknown'
  /** Somebody has yet to approve it. */
  | 'waiting'
  /** Its certificate can be issued. */
  | 'ready'
  /** Its certificate was issued, and hasn't come. */
  | 'issued'
  /** Its certificate has come, or can come no more. */
  | 'done'
  /** It brings no certificate. */
  | 'refused'
  /** A certificate would find no key. */
  | 'without key';

function findState(
  request: SentRequest,
  profile: CertProfileRecord,
  token: BaseToken,
  { enrollments, certs }: Pick<AllRecords, 'enrollments' | 'certs'>,
): RequestState {
  const { enrollmentId } = request;
  const status = enrollments.find(({ id }) => id === enrollmentId)?.status;
  const isKeyHere = hasKey(token, profile, request);
  if (!status || isKeyHere === undefined) return 'unknown';
  if (isWaiting(status)) return 'waiting';
  if (!isKeyHere) return 'without key';
  if (status === EnrollStatus.READY) return 'ready';
  if (certs.some((cert) => cert.enrollmentId === enrollmentId && isMissing(cert))) {
    return comesOnce(profile) ? 'done' : 'issued';
  }
  return status === EnrollStatus.ISSUED ? 'done' : 'refused';
}

/**
 * The earlier request for the same, when only its certificate has failed to come: another one would bring a second
 * certificate. The keys of those that were refused go. Never throws.
 */
export async function takeUpRequest(
  token: BaseToken,
  profile: CertProfileRecord,
  contents: unknown,
): Promise<KeyRequest | undefined> {
  const getLeft = () =>
    sent.getAll().filter((each) => each.profileId === profile.id && each.tokenHash === token.hash);
  if (getLeft().length === 0) return undefined;
  let found: KeyRequest | undefined;
  try {
    const enrollments = await HksEnrollManager.getInstance().getAll(true);
    const certs = await HksCertManager.getInstance().getAll(true, true);
    findUnanswered(enrollments);
    for (const each of getLeft()) {
      const { enrollmentId: id, csr, keyId } = each;
      const request = toRequest(token, profile, csr, keyId);
      const isSame = each.digest === toDigest(contents);
      switch (findState(each, profile, token, { enrollments, certs })) {
        case 'unknown':
          break;
        case 'waiting':
          if (isSame && each.isUnheard) found = { ...request, answer: { id, status: EnrollStatus.PENDING } };
          break;
        case 'ready':
          if (isSame) found = { ...request, answer: { id, status: EnrollStatus.READY } };
          else if (!isStillWanted(each, profile)) await drop(each, request);
          break;
        case 'issued':
          // The next check brings any other one to its key.
          if (isSame) found = { ...request, answer: { id, status: EnrollStatus.ISSUED } };
          else forgetRequest(id);
          break;
        case 'refused':
          await drop(each, request);
          break;
        case 'done':
        case 'without key':
          forgetRequest(id);
          break;
      }
    }
  } catch (error) {
    log.warn(`takeUpRequest():${profile.name}: ${Misc.getErrMsg(error)}`);
  }
  return found;
}

/** Somebody has approved it, or the web service may still be at work on it. */
function isStillWanted({ cachedDate }: Cached<SentRequest>, { policy }: CertProfileRecord): boolean {
  return policy.manualApproval === true || Date.now() - cachedDate.getTime() < LONGEST_WORK_MS;
}

async function drop({ enrollmentId }: SentRequest, { discard }: KeyRequest): Promise<void> {
  await discard();
  forgetRequest(enrollmentId);
}

/** Those that somebody has approved, and whose certificates are still to be issued to their keys. */
export function findApprovedRequests(records: AllRecords): { matter: Matter; request: KeyRequest }[] {
  findUnanswered(records.enrollments);
  return sent.getAll().flatMap((each) => {
    const { enrollmentId: id, profileId, userId, tokenHash, csr, keyId } = each;
    const profile = records.profiles.find((known) => known.id === profileId);
    const token = TokenManager.getInstance().getTokenByHash(tokenHash);
    if (!token || !profile?.policy.manualApproval) return [];
    if (findState(each, profile, token, records) !== 'ready') return [];
    const answer = { id, status: EnrollStatus.READY };
    const request = { ...toRequest(token, profile, csr, keyId), answer };
    return [{ matter: { type: 'enroll', profile, userId }, request }];
  });
}

/** Those whose keys have gone from the token: their certificates could come no more. */
export function forgetLostRequests(tokenHash: string, profiles: readonly CertProfileRecord[]): Matter[] {
  const token = TokenManager.getInstance().getTokenByHash(tokenHash);
  const lost: Matter[] = [];
  for (const request of sent.getAll().filter((each) => each.tokenHash === tokenHash)) {
    const profile = profiles.find(({ id }) => id === request.profileId);
    if (!profile || (token && hasKey(token, profile, request) !== false)) continue;
    lost.push({ type: 'enroll', profile, userId: request.userId });
    forgetRequest(request.enrollmentId);
  }
  return lost;
}

/** Nothing when the token doesn't answer. */
function hasKey(
  token: BaseToken,
  profile: CertProfileRecord,
  { csr, keyId }: SentRequest,
): boolean | undefined {
  try {
    return toRequest(token, profile, csr, keyId).hasKey();
  } catch (error) {
    log.warn(`hasKey():${token.id}: ${Misc.getErrMsg(error)}`);
    return undefined;
  }
}

const toDigest = (contents: unknown) =>
  createHash('sha256').update(JSON.stringify(contents)).digest('base64');
