import { isWaiting } from '../../../common/cert-ops-result';
import type { CertProfileRecord } from '../../../common/cert-profile';
import { EnrollStatus } from '../../../common/enums';
import type { Cached } from '../../core/cache';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { HksCertManager } from '../../server/records/hks-cert-manager';
import { HksEnrollManager } from '../../server/records/hks-enroll-manager';
import type { BaseToken } from '../../token/base-token';
import { TokenManager } from '../../token/token-manager';
import { comesOnce } from './escrow-request';
import { forgetRequest, getSentRequests, type SentRequest, toDigest } from './kept-requests';
import { type KeyRequest, toRequest } from './key-request';
import type { Matter } from './offers';
import type { AllRecords } from './profile-checks';
import { isMissing } from './resume-check';

const log = Logger.getLogger('CertEnrollImpl');

/** What has become of the requests for new certificates that were sent before, and which of them go on. */

/** Of the web service, which may have stopped answering long before. */
const LONGEST_WORK_MS = 3_600_000;

/** What has become of a request. */
type RequestState =
  /** Somebody has yet to approve it, or its token or the web service says nothing of it. */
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

function findRequestState(
  request: SentRequest,
  profile: CertProfileRecord,
  token: BaseToken,
  { enrollments, certs }: Pick<AllRecords, 'enrollments' | 'certs'>,
): RequestState {
  const { enrollmentId } = request;
  const status = enrollments.find(({ id }) => id === enrollmentId)?.status;
  const isKeyHere = hasKey(token, profile, request);
  if (!status || isWaiting(status) || isKeyHere === undefined) return 'waiting';
  if (!isKeyHere) return 'without key';
  if (status === EnrollStatus.READY) return 'ready';
  if (certs.some((cert) => cert.enrollmentId === enrollmentId && isMissing(cert))) {
    return comesOnce(profile) ? 'done' : 'issued';
  }
  return status === EnrollStatus.ISSUED ? 'done' : 'refused';
}

/**
 * The earlier request for the same, when only its certificate has failed to come: another one would bring a second
 * certificate. The keys of those that were refused go. Throws when the web service doesn't say what has become of them.
 */
export async function takeUpRequest(
  token: BaseToken,
  profile: CertProfileRecord,
  contents: unknown,
): Promise<KeyRequest | undefined> {
  const left = getSentRequests().filter(
    (each) => each.profileId === profile.id && each.tokenHash === token.hash,
  );
  if (left.length === 0) return undefined;
  let found: KeyRequest | undefined;
  const enrollments = await HksEnrollManager.getInstance().getAll(true);
  const certs = await HksCertManager.getInstance().getAll(true, true);
  for (const each of left) {
    const { enrollmentId: id, csr, keyId } = each;
    const request = toRequest(token, profile, csr, keyId);
    const isSame = each.digest === toDigest(contents);
    switch (findRequestState(each, profile, token, { enrollments, certs })) {
      case 'waiting':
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
  return getSentRequests().flatMap((each) => {
    const { enrollmentId: id, profileId, userId, tokenHash, csr, keyId } = each;
    const profile = records.profiles.find((known) => known.id === profileId);
    const token = TokenManager.getInstance().getTokenByHash(tokenHash);
    if (!token || !profile?.policy.manualApproval) return [];
    if (findRequestState(each, profile, token, records) !== 'ready') return [];
    const answer = { id, status: EnrollStatus.READY };
    const request = { ...toRequest(token, profile, csr, keyId), answer };
    return [{ matter: { type: 'enroll', profile, userId }, request }];
  });
}

/** Those whose keys have gone from the token: their certificates could come no more. */
export function forgetLostRequests(tokenHash: string, profiles: readonly CertProfileRecord[]): Matter[] {
  const token = TokenManager.getInstance().getTokenByHash(tokenHash);
  const lost: Matter[] = [];
  for (const request of getSentRequests().filter((each) => each.tokenHash === tokenHash)) {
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
