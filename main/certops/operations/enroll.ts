import type { CertOpsResult } from '../../../common/cert-ops-result';
import type { CertProfileRecord } from '../../../common/cert-profile';
import type { UserInfo } from '../../../common/user-info';
import type { EnrollAnswer } from '../../../common/web-service';
import { Misc } from '../../core/misc';
import { t } from '../../locales';
import type { HkwWebClient } from '../../server/client/hkw-web-client';
import { ProfileManager } from '../../server/records/profile-manager';
import { UserInfoManager } from '../../server/records/user-info-manager';
import type { BaseToken } from '../../token/base-token';
import { TokenManager } from '../../token/token-manager';
import type { CertManager } from '../cert-manager';
import { CertRequestInfoGenerator } from '../request-contents/cert-request-info-generator';
import { type ProfileKeySignAlgo, startResult } from '../types';
import { findArrived, importIssued } from './arrival';
import { connect } from './connection';
import { forgetRequest, keepRequest } from './kept-requests';
import { findKeyFaults, getProfileKeySignAlgo } from './key-algorithms';
import { announceKeychain, generateRequest, type KeyRequest } from './key-request';
import { order } from './order';
import { runPostActions } from './post-actions';
import type { Chosen } from './repeat';
import { reportIn } from './report-in';
import { takeUpRequest } from './sent-requests';
import { stayLoggedIn } from './stay-logged-in';
import { isWithoutTerms, TERMS_NOT_ACCEPTED } from './terms';

/** The name of the one input that doesn't belong into the certificate. */
const REQUESTOR_EMAIL = 'requestor-email';

export interface EnrollChoice {
  tokenId: string;
  profileId: string;
  /** What the user has typed, by the ids of the profile's fields. */
  nvp: ReadonlyMap<string, string>;
  showKeychainDialog?: boolean;
  /** Absent when nobody was asked. */
  tncAccepted?: boolean;
}

/** A profile with all that its request needs, known to fit together. */
interface Prepared {
  profile: CertProfileRecord;
  token: BaseToken;
  user: UserInfo;
  key: ProfileKeySignAlgo;
}

/**
 * Gets a new certificate of the profile onto the token. Never throws. A failure after the web service has issued the
 * certificate leaves its key on the token, so that the certificate can still be fetched.
 */
export function enroll(registry: CertManager, choice: EnrollChoice): Promise<CertOpsResult> {
  const result = startResult('enroll', choice.tokenId);
  return reportIn(result, () => run(registry, choice, result));
}

async function run(registry: CertManager, choice: EnrollChoice, result: CertOpsResult): Promise<void> {
  const { profileId, nvp, showKeychainDialog, tncAccepted } = choice;
  const found = await ProfileManager.getInstance().get(profileId);
  if (!found) throw new Error(`Failed to get profile by id ${profileId}`);
  const client = await connect(profileId);
  const { profile, token, user, key } = await prepare(found, choice);
  const certRequestInfo = CertRequestInfoGenerator.generate(profile, nvp, user);
  if (showKeychainDialog && !profile.policy.keyEscrowed) {
    await announceKeychain('enroll', { profname: profile.name });
  }
  const contents = [key, certRequestInfo, [...nvp]];
  const makeRequest = async (): Promise<KeyRequest> =>
    (await takeUpRequest(token, profile, contents)) ??
    (await generateRequest(token, profile, key, profileId, certRequestInfo));
  await bring(registry, client, { token, profile, result }, makeRequest, async (request, csr) => {
    const requestorEmail = profile.policy.requireRequestorEmail ? nvp.get(REQUESTOR_EMAIL) : undefined;
    const answer = await client.cert.enroll({ profileId, csr, nvp, requestorEmail, tncAccepted });
    const { userId } = client;
    if (answer) keepRequest(profile, request, { enrollmentId: answer.id, userId }, contents);
    return answer;
  });
}

/** Gets the certificate of a request that somebody has approved. Never throws. */
export function finishEnrollment(
  registry: CertManager,
  profile: CertProfileRecord,
  approved: KeyRequest,
): Promise<CertOpsResult> {
  const { token } = approved;
  const result = startResult('enroll', token.id);
  return reportIn(result, async () => {
    const client = await connect(profile.id);
    await bring(registry, client, { token, profile, result }, async () => approved);
  });
}

/** @param send hands in a request that hasn't been sent yet */
async function bring(
  registry: CertManager,
  client: HkwWebClient,
  { token, profile, result }: Chosen,
  makeRequest: () => Promise<KeyRequest>,
  send?: (request: KeyRequest, csr: string) => Promise<EnrollAnswer | undefined>,
): Promise<void> {
  const arrival = await stayLoggedIn(token, async () => {
    const request = await makeRequest();
    const issued = await order(result, profile, request, {
      client,
      request: async (csr) => request.answer ?? send?.(request, csr),
      issue: (enrollmentId) => client.cert.issue({ enrollmentId }),
    });
    // Somebody has to approve it first.
    if (!issued) return undefined;
    result.issueRecovery = Boolean(issued.recoverCertExtId);
    return { issued, isSynced: await importIssued(registry, token, profile, result, issued) };
  });
  if (!arrival) return;
  forgetRequest(result.enrollmentId);
  const certificate = await findArrived(registry, token, result, arrival.issued.thumbprintSha256);
  result.postActionResponse = await runPostActions(certificate, result, profile, arrival.isSynced);
  result.success = true;
}

/** Throws the last of all that stands in the way. */
async function prepare(
  profile: CertProfileRecord,
  { tokenId, nvp, tncAccepted }: EnrollChoice,
): Promise<Prepared> {
  const faults: string[] = [];
  const attempt = async <T>(read: () => T | Promise<T>): Promise<T | undefined> => {
    try {
      return await read();
    } catch (error) {
      faults.push(Misc.getErrMsg(error));
      return undefined;
    }
  };
  const token = await attempt(() => TokenManager.getInstance().getToken(tokenId));
  const user = await attempt(() =>
    UserInfoManager.getInstance().getCurrentByAccountId(profile.accountId ?? ''),
  );
  const key = getProfileKeySignAlgo(profile);
  if (token) faults.push(...findKeyFaults(token, key));
  const { requireRequestorEmail } = profile.policy;
  if (requireRequestorEmail && !nvp.get(REQUESTOR_EMAIL)) faults.push(t('error.requestor-email-required'));
  if (isWithoutTerms(profile, tncAccepted)) faults.push(TERMS_NOT_ACCEPTED);
  if (token && user && faults.length === 0) return { profile, token, user, key };
  throw new Error(faults.at(-1));
}
