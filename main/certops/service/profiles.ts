/*
 * Joins certificate profiles with the records of the certificates issued from them, and passes on
 * a profile's instructions. The data comes from the shared managers, which are told whether to
 * refresh. Errors thrown while fetching don't reach the caller: they are logged and come back as a
 * reply with success false and a text. Dates leave as strings, so that a reply holds a plain text
 * for each certificate's validity.
 */
import type { CertProfileRecord, HksCertRecord, ProfileInstruction } from '../../../common/cert-profile';
import type { Result } from '../../../common/result';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { t } from '../../locales';
import { UnauthorizedError } from '../../server/client/unauthorized-error';
import { DeviceManager } from '../../server/device/device-manager';
import { type HksCert, HksCertManager } from '../../server/records/hks-cert-manager';
import { ProfileManager } from '../../server/records/profile-manager';

const log = Logger.getLogger('CertMgmtService');

/** The certificate profiles as windows and clients ask for them, each with the certificates that it has given. */

export async function getCertProfile(
  profileId: string,
  forceRefresh: boolean,
): Promise<Result & { certProfile?: CertProfileRecord }> {
  try {
    const profile = await ProfileManager.getInstance().get(profileId, forceRefresh);
    // An unknown profile is an ordinary reply, not an exception, and isn't logged.
    if (!profile) return { success: false, error: t('error.no-profile-found', { profileId }) };
    const hksCerts = await HksCertManager.getInstance().getAllByProfileId(profile.id, true, forceRefresh);
    return { success: true, error: '', certProfile: { ...profile, hksCerts: hksCerts.map(toRecord) } };
  } catch (error) {
    log.error(`getCertProfile():${Misc.getErrMsg(error)}`);
    return { success: false, error: Misc.getErrMsg(error) };
  }
}

/**
 * On failure certProfiles is empty and lastRefresh absent, so success has to be looked at before
 * an empty list is taken to mean that there are no profiles.
 */
interface Profiles extends Result {
  errorCode: string;
  certProfiles: CertProfileRecord[];
  lastRefresh?: Date;
}

/** By name. */
export async function getAllCertProfiles(forceRefresh: boolean): Promise<Profiles> {
  const manager = ProfileManager.getInstance();
  try {
    const profiles = await manager.getAll(forceRefresh);
    const isAsked = profiles.length > 0;
    // Without profiles there is nothing to attach certificates to, so that request is saved.
    const certs = isAsked ? await HksCertManager.getInstance().getAll(forceRefresh, true) : [];
    const certsOf = ({ id }: CertProfileRecord) => certs.filter(({ certProfileId }) => certProfileId === id);
    // The profiles are copied, so neither the added certificates nor the sorting touches what the
    // manager returned. Names compare by character code, so "Zeta" comes before "alpha".
    const certProfiles = profiles
      .map((profile) => ({ ...profile, hksCerts: certsOf(profile).map(toRecord) }))
      .sort((one, other) => (one.name < other.name ? -1 : Number(one.name > other.name)));
    return { success: true, error: '', errorCode: '', certProfiles, lastRefresh: manager.getLastRefresh() };
  } catch (error) {
    log.error(`getAllCertProfiles():${Misc.getErrMsg(error)}`);
    // The text is translated and can't be tested, so callers recognise a missing authorization by
    // this code. Other errors leave it empty.
    const errorCode = error instanceof UnauthorizedError ? 'UnauthorizedError' : '';
    const text = t('error.profiles-exception', { error: Misc.getErrMsg(error) });
    return { success: false, error: text, errorCode, certProfiles: [] };
  }
}

export async function getProfileInstructions(
  profileId: string,
  deviceId: string | undefined,
): Promise<Result & { instructions: ProfileInstruction[] }> {
  try {
    const instructions = await DeviceManager.getInstance().getProfileInstructions(profileId, deviceId);
    return { success: true, error: '', instructions };
  } catch (error) {
    log.error(`getProfileInstructions():${Misc.getErrMsg(error)}`);
    return { success: false, error: Misc.getErrMsg(error), instructions: [] };
  }
}

/** The windows tell of a date that is missing. */
function toRecord({ notBefore, notAfter, ...cert }: HksCert): HksCertRecord {
  // For an invalid Date toJSON() gives null, which becomes an empty string here. With
  // toISOString() a single bad date would throw and fail the whole reply.
  return { ...cert, notBefore: notBefore.toJSON() ?? '', notAfter: notAfter.toJSON() ?? '' };
}
