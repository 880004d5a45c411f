import type { CertProfileRecord } from '../../../common/cert-profile';
import { CertStatus, EnrollStatus, KeyStoreIds, PolicyKSType } from '../../../common/enums';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { DeviceManager } from '../../server/device/device-manager';
import { HksCertManager } from '../../server/records/hks-cert-manager';
import { HksEnrollManager } from '../../server/records/hks-enroll-manager';
import { ProfileManager } from '../../server/records/profile-manager';
import type { CertManager } from '../cert-manager';
import { checkTokenStatus, getKSIdsFromProfile, isServedHere } from './key-stores';
import { isTooNew, type Matter, postAttention, postOffer, postTooNew } from './offers';

const log = Logger.getLogger('CertEnrollImpl');

/** Gets the certificate of a profile, for one user. */
export type AutoEnroll = (
  profile: CertProfileRecord,
  keyStoreIds: readonly string[],
  userId: string,
) => Promise<void>;

/**
 * Gets the certificates that the user's profiles give without being asked, and offers the others. A profile that can't
 * be judged fails the check once all others have been seen to.
 */
export async function checkProfiles(registry: CertManager, autoEnroll: AutoEnroll): Promise<void> {
  const [profiles] = await Promise.all([
    ProfileManager.getInstance().getAll(true),
    HksCertManager.getInstance().getAll(true),
    HksEnrollManager.getInstance().getAll(true),
    registry.load(),
  ]);
  const settings = await DeviceManager.getInstance().getUsableDeviceSettings();
  const getUsers = ({ deviceIds = [] }: CertProfileRecord) =>
    deviceIds.map((id) => settings.get(id)?.userId).filter((userId) => userId !== undefined);

  const checks = profiles.map((profile) => check(registry, profile, getUsers(profile), autoEnroll));
  const outcomes = await Promise.allSettled(checks);
  const failure = outcomes.find((outcome) => outcome.status === 'rejected');
  if (failure) throw failure.reason;
  for (const [position, profile] of profiles.entries()) {
    const outcome = outcomes[position]!;
    if (outcome.status === 'fulfilled' && outcome.value) offer(profile, getUsers(profile));
  }
}

/** Whether the user has to enroll by hand. */
async function check(
  registry: CertManager,
  profile: CertProfileRecord,
  userIds: readonly string[],
  autoEnroll: AutoEnroll,
): Promise<boolean> {
  if (profile.isForImport === true || !(await mayEnroll(registry, profile))) return false;
  const keyStoreIds = getKSIdsFromProfile(profile);
  if (!isServedHere(profile, keyStoreIds)) return false;
  if (profile.policy.autoEnroll !== true) return true;

  // One certificate is asked for, through the profile's first registration: a second user's would be the first one's.
  const [userId] = userIds;
  const matter: Matter = { type: 'enroll', profile, userId };
  if (isTooNew(profile)) {
    postTooNew(matter);
    return false;
  }
  if (userId === undefined) return false;
  const notReady = checkTokenStatus(keyStoreIds, 'enroll');
  if (notReady) {
    postAttention(matter, notReady);
    return false;
  }
  try {
    await autoEnroll(profile, keyStoreIds, userId);
  } catch (error) {
    log.error(`check():${profile.name}: ${Misc.getErrMsg(error)}`);
  }
  return false;
}

/** All users of a profile share one notice, which is the last one's. */
function offer(profile: CertProfileRecord, userIds: readonly string[]): void {
  const userId = userIds.at(-1);
  if (userId !== undefined) postOffer({ type: 'enroll', profile, userId });
}

async function mayEnroll(registry: CertManager, profile: CertProfileRecord): Promise<boolean> {
  const last = await HksEnrollManager.getInstance().getLastByProfileId(profile.id);
  switch (last?.status) {
    case undefined:
    case EnrollStatus.DELETED:
    case EnrollStatus.EXPIRED:
    case EnrollStatus.REJECTED:
      return true;
    case EnrollStatus.ISSUED:
      return checkIssuedEnrlmnt(registry, profile, last.id);
    case EnrollStatus.READY:
      // Nobody had to approve it, so its certificate should have come at once: that failed.
      return profile.policy.manualApproval !== true;
    case EnrollStatus.NEW:
    case EnrollStatus.LOCKED:
    case EnrollStatus.PENDING:
      return false;
    default:
      return false;
  }
}

const OWN_TO_EACH_COMPUTER: readonly string[] = [PolicyKSType.HVSWKS, PolicyKSType.OSKS, KeyStoreIds.TPM];

/** Whether a certificate is wanted although the last request brought one. */
async function checkIssuedEnrlmnt(
  registry: CertManager,
  { policy }: CertProfileRecord,
  enrollmentId: string,
): Promise<boolean> {
  const cert = await HksCertManager.getInstance().getCertByEnrollId(enrollmentId);
  switch (cert?.status) {
    case undefined:
      return false;
    case CertStatus.EXPIRED:
    case CertStatus.REVOKED:
    case CertStatus.DELETED:
      return true;
    case CertStatus.VALID:
    case CertStatus.SUSPENDED: {
      if (policy.allowDuplicate !== true) return false;
      const isOwn = policy.allowedKeyStores?.some((name) => OWN_TO_EACH_COMPUTER.includes(name)) ?? false;
      // It went to another computer.
      return isOwn && !registry.getCertByThumbPrintSha256(cert!.thumbprintSha256);
    }
    default:
      throw new Error(`Unknown cert status:${cert?.status}`);
  }
}
