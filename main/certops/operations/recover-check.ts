/*
 * Finds, profile by profile, the certificates that have a record but are not on this computer, and
 * decides what happens to them. They are offered to the user, announced as blocked, or passed one
 * after another to the autoRecover callback. The order of the conditions matters: the token is
 * fetched only once its status, and then the profile, have raised no objection. One failed
 * recovery doesn't stop the others.
 */
import type { CertProfileRecord } from '../../../common/cert-profile';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import type { HksCert } from '../../server/records/hks-cert-manager';
import type { BaseToken } from '../../token/base-token';
import { beginRecovery, giveUp } from './begun-recoveries';
import {
  checkTokenStatus,
  getKSIdsFromProfile,
  getTargetToken,
  isServedHere,
  isSoftwareKS,
  isTPMKeystore,
} from './key-stores';
import { isTooNew, type Matter, postAttention, postOffer, postTooNew } from './offers';
import { checkEach, type Records } from './profile-checks';

const log = Logger.getLogger('CertRecoverImpl');

/** `uniqueId` of the notice that the check has failed. */
export const FAILED_CHECK_ID = 'RecoverCheck';

/** Recovers one certificate. The profile's scripts run for the latest alone. */
type AutoRecover = (
  profile: CertProfileRecord,
  lost: HksCert,
  token: BaseToken,
  runsScripts: boolean,
) => Promise<void>;

/** Brings back the certificates that the user had elsewhere, or offers it where the profile leaves it to the user. */
export async function checkRecoveries({ profiles, certs }: Records, autoRecover: AutoRecover): Promise<void> {
  await checkEach('recover', profiles, (profile) => check(profile, certs, autoRecover));
}

async function check(
  profile: CertProfileRecord,
  certs: readonly HksCert[],
  autoRecover: AutoRecover,
): Promise<void> {
  const { hkwRecover } = profile.policy;
  if (!hkwRecover?.enable || !(isSoftwareKS(profile) || isTPMKeystore(profile))) return;
  // Neither status nor end date counts here, so expired certificates are brought back too.
  const lost = certs.filter(({ certProfileId, hkwCert }) => certProfileId === profile.id && !hkwCert);
  if (lost.length === 0) return;
  const keyStoreIds = getKSIdsFromProfile(profile);
  if (!isServedHere(profile, keyStoreIds)) return;

  const tell = (post: (matter: Matter) => void) => {
    for (const cert of lost) post({ type: 'recover', profile, userId: cert.userId, existingCert: cert });
  };
  if (!hkwRecover.auto) return tell((matter) => postOffer(matter));
  const notReady = checkTokenStatus(keyStoreIds, 'recover');
  const ids = lost.map(({ id }) => id);
  if (notReady) {
    // On a new computer that is how everybody begins.
    beginRecovery({ hash: '' }, ...ids);
    return tell((matter) => postAttention(matter, notReady));
  }
  if (isTooNew(profile)) return tell(postTooNew);

  const token = getTargetToken(keyStoreIds);
  // All ids are noted before the first recovery starts, not each in its turn.
  beginRecovery(token, ...ids);
  // It is undefined when all of them have expired, and then runsScripts is false for each.
  const latest = getLatestValidCertificate(lost);
  for (const cert of lost) {
    try {
      await autoRecover(profile, cert, token, cert === latest);
    } catch (error) {
      log.error(`check():${profile.name}: ${Misc.getErrMsg(error)}`);
      // The loop goes on after a failure, and only the failed certificate is given up.
      giveUp(token, cert.id);
    }
  }
}

export function getLatestValidCertificate(certs: readonly HksCert[]): HksCert | undefined {
  const now = new Date();
  let latest: HksCert | undefined;
  for (const cert of certs) {
    // On a tie the first one stays: of ends in June, December and December, the second is chosen.
    // One that ends exactly now no longer counts.
    if (cert.notAfter > now && !(latest && latest.notAfter >= cert.notAfter)) latest = cert;
  }
  return latest;
}
