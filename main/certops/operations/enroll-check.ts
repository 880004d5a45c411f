import type { CertProfileRecord } from '../../../common/cert-profile';
import { CertStatus } from '../../../common/enums';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { DeviceManager } from '../../server/device/device-manager';
import type { HksCert } from '../../server/records/hks-cert-manager';
import type { CertManager } from '../cert-manager';
import { checkTokenStatus, getKSIdsFromProfile, isServedHere } from './key-stores';
import { isTooNew, type Matter, postAttention, postOffer, postReplacement, postTooNew } from './offers';
import { type AllRecords, checkEach, readAllRecords } from './profile-checks';
import { findProfileState } from './profile-state';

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

  // It may wait for a PIN. What the user has to do himself doesn't wait with it.
  const fetching = fetchMissing({ profiles, certs, enrollments });
  const enrollNext: AutoEnroll = async (...run) => {
    await fetching;
    await autoEnroll(...run);
  };
  const isFetched = async ({ id }: HksCert) => (await fetching).has(id);
  const checks = checkEach('enroll', profiles, async (profile) => {
    const state = await findProfileState(profile, { certs, enrollments }, isFetched);
    switch (state.name) {
      case 'for import':
      case 'served':
      case 'requested':
      case 'elsewhere':
        return;
      case 'without key':
        postReplacement(profile, state.cert);
        return;
      case 'missing':
        await check(profile, getUsers(profile), enrollNext, state.last);
        return;
    }
  });
  await Promise.all([fetching, checks]);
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
