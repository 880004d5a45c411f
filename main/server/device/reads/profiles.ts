import type { CertProfileRecord, ProfileInstruction } from '../../../../common/cert-profile';
import { ProfileStatus } from '../../../../common/enums';
import { Logger } from '../../../core/logger';
import { Misc } from '../../../core/misc';
import { findProfileClient, readers, readMerged, readOne } from './clients';

const log = Logger.getLogger('DeviceManager');

/** The profile, if it is active. Only without `deviceId` the options of its scripts are records. */
export async function getCertProfile(id: string, deviceId?: string): Promise<CertProfileRecord> {
  const profile = await readOne(deviceId, async (client) => {
    const answer = await client.certProfile.getCertProfile(id);
    return answer?.status === ProfileStatus.ACTIVE ? answer : undefined;
  });
  if (!profile) throw new Error(`getCertProfile():Failed to get certProfile from HKW-Web id ${id}`);
  return deviceId ? profile : withParsedOptions(profile);
}

export async function getAllCertProfiles(): Promise<CertProfileRecord[]> {
  const profiles = await readMerged((client) => client.certProfile.getAllCertProfiles(ProfileStatus.ACTIVE));
  log.info(`getAllCertProfiles():CertProfiles count=${profiles.length}`);
  return profiles.filter(hasLists).map(withParsedOptions);
}

export async function getProfileInstructions(
  profileId: string,
  deviceId?: string,
): Promise<ProfileInstruction[]> {
  if (!deviceId) {
    return (await (await findProfileClient(profileId))?.certProfile.getInstructions(profileId)) ?? [];
  }
  for await (const { client } of readers(deviceId)) return client.certProfile.getInstructions(profileId);
  return [];
}

/** One profile with something else in place of a list would take down each window that shows profiles. */
function hasLists({ id, policy, x509 }: CertProfileRecord): boolean {
  const lists = [policy?.allowedKeyStores, policy?.scriptData, x509?.issuer, x509?.subject, x509?.extensions];
  const isSound = lists.every((list) => !list || Array.isArray(list));
  if (!isSound) log.error(`getAllCertProfiles():Left out the malformed profile ${id}`);
  return isSound;
}

/** The web service sends the options of a script as JSON text. */
function withParsedOptions(profile: CertProfileRecord): CertProfileRecord {
  const { policy } = profile;
  const scriptData = policy?.scriptData?.map((script) => {
    const options: unknown = script?.options;
    return options && typeof options === 'string' ? { ...script, options: parseOptions(options) } : script;
  });
  return { ...profile, policy: { ...policy, ...(scriptData && { scriptData }) } };
}

/** A script can do without: they only change its language and its limit. */
function parseOptions(text: string) {
  try {
    return JSON.parse(text) ?? undefined;
  } catch (error) {
    log.error(`parseOptions():${Misc.getErrMsg(error)}`);
    return undefined;
  }
}
