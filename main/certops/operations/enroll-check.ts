import type { CertProfileRecord } from '../../../common/cert-profile';
import { CertStatus, EnrollStatus, PolicyKSType } from '../../../common/enums';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { DeviceManager } from '../../server/device/device-manager';
import type { HksCert } from '../../server/records/hks-cert-manager';
import { findLast } from '../../server/records/hks-enroll-manager';
import type { CertManager } from '../cert-manager';
import { checkTokenStatus, getKSIdsFromProfile, hasLostKey, isServedHere } from './key-stores';
import { isTooNew, type Matter, postAttention, postOffer, postReplacement, postTooNew } from './offers';
import { type AllRecords, checkEach, readAllRecords } from './profile-checks';

const log = Logger.getLogger('CertEnrollImpl');

/** Gets the certificate of a profile, for one user. */
type AutoEnroll = (
  profile: CertProfileRecord,
  keyStoreIds: readonly string[],
  userId: string,
) => Promise<void>;

interface Operations {
  /** Fetches what was issued before. Gives the ids of those records. */
  fetchMissing(records: AllRecords): Promise<ReadonlySet<string>>;
  autoEnroll: AutoEnroll;
}

/** Gets the certificates that the user's profiles give without being asked, and offers the others. */
export async function checkProfiles(
  registry: CertManager,
  { fetchMissing, autoEnroll }: Operations,
): Promise<void> {
  const { profiles, certs, enrollments } = await readAllRecords(registry);
  const settings = await DeviceManager.getInstance().getUsableDeviceSettings();
  const getUsers = ({ deviceIds = [] }: CertProfileRecord) =>
    deviceIds.map((id) => settings.get(id)?.userId).filter((userId) => userId !== undefined);

  const findIssued = ({ id }: CertProfileRecord) => {
    const last = findLast(enrollments, id);
    return { last, cert: last && certs.find(({ enrollmentId }) => enrollmentId === last.id) };
  };
  // It may wait for a PIN. What the user has to do himself doesn't wait with it.
  const fetching = fetchMissing({ profiles, certs, enrollments });
  const enrollNext: AutoEnroll = async (...run) => {
    await fetching;
    await autoEnroll(...run);
  };
  const checks = checkEach('enroll', profiles, async (profile) => {
    const { last, cert } = findIssued(profile);
    // The latest request can be that of a renewal, and leaves the old certificate in use. Or another computer has sent it.
    const hasOwn = certs.some((each) => isInUseHere(each, profile));
    const isOurs = last?.status === EnrollStatus.ISSUED && cert?.hkwCert !== undefined;
    if (!isOurs && hasOwn) return;
    const isLost = !hasOwn && cert?.status === CertStatus.VALID && hasLostKey(cert);
    if (isLost && !profile.isForImport && !(await fetching).has(cert.id)) {
      postReplacement(profile, cert);
      return;
    }
    const isHere = isOurs || (cert !== undefined && (await fetching).has(cert.id));
    if (!mayEnroll(profile, last?.status, cert?.status, isHere)) return;
    await check(profile, getUsers(profile), enrollNext, cert);
  });
  await Promise.all([fetching, checks]);
}

function isInUseHere(cert: HksCert, { id }: CertProfileRecord): boolean {
  const { certProfileId, status, isRenewed, hkwCert } = cert;
  const isInUse = certProfileId === id && status === CertStatus.VALID && !isRenewed;
  return isInUse && hkwCert !== undefined && !hasLostKey(cert);
}

/** @param issued what the last request has brought */
async function check(
  profile: CertProfileRecord,
  userIds: readonly string[],
  autoEnroll: AutoEnroll,
  issued: HksCert | undefined,
): Promise<void> {
  const keyStoreIds = getKSIdsFromProfile(profile);
  if (!isServedHere(profile, keyStoreIds)) return;
  if (profile.policy.autoEnroll !== true) {
    offer(profile, userIds, issued);
    return;
  }

  // One certificate is asked for, through the profile's first registration: a second user's would be the first one's.
  const [userId] = userIds;
  const matter: Matter = { type: 'enroll', profile, userId };
  if (isTooNew(profile)) {
    postTooNew(matter);
    return;
  }
  if (userId === undefined) return;
  const notReady = checkTokenStatus(keyStoreIds, 'enroll');
  if (notReady) {
    postAttention(matter, notReady);
    return;
  }
  try {
    await autoEnroll(profile, keyStoreIds, userId);
  } catch (error) {
    log.error(`check():${profile.name}: ${Misc.getErrMsg(error)}`);
  }
}

/** All users of a profile share one notice, which is the last one's. */
function offer(profile: CertProfileRecord, userIds: readonly string[], issued?: HksCert): void {
  const userId = userIds.at(-1);
  if (userId === undefined) return;
  if (issued?.status === CertStatus.VALID) postReplacement(profile, issued);
  else postOffer({ type: 'enroll', profile, userId });
}

/** `certStatus` is that of the certificate which the last request has brought, if any; `isHere` means on a token. */
function mayEnroll(
  { isForImport, policy }: CertProfileRecord,
  enrollStatus: EnrollStatus | undefined,
  certStatus: CertStatus | undefined,
  isHere: boolean,
): boolean {
  if (isForImport === true) return false;
  switch (enrollStatus) {
    case undefined:
    case EnrollStatus.DELETED:
    case EnrollStatus.EXPIRED:
    case EnrollStatus.REJECTED:
      return true;
    case EnrollStatus.READY:
      // Nobody had to approve it, so its certificate should have come at once: that failed.
      return policy.manualApproval !== true;
    case EnrollStatus.ISSUED:
      return mayReplace(policy, certStatus, isHere);
    default:
      return false;
  }
}

const OWN_TO_EACH_COMPUTER: readonly string[] = [PolicyKSType.HVSWKS, PolicyKSType.OSKS, PolicyKSType.TPM];

function mayReplace(
  { allowDuplicate, allowedKeyStores = [] }: CertProfileRecord['policy'],
  certStatus: CertStatus | undefined,
  isHere: boolean,
): boolean {
  switch (certStatus) {
    case undefined:
      return false;
    case CertStatus.EXPIRED:
    case CertStatus.REVOKED:
    case CertStatus.DELETED:
      return true;
    case CertStatus.VALID:
    case CertStatus.SUSPENDED:
      // One that isn't here went to another computer, and each may have its own.
      return (
        allowDuplicate === true &&
        !isHere &&
        allowedKeyStores.some((name) => OWN_TO_EACH_COMPUTER.includes(name))
      );
    default:
      throw new Error(`Unknown cert status:${certStatus}`);
  }
}
