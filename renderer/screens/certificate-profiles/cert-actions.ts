import { CertStatus } from '../../../common/enums';
import { Misc } from '../../foundation/misc';
import type { CertProfile, HksCert } from '../../foundation/records/cert-profile';

/** What can be done now about an issued certificate, or about any of a profile. */
export interface CertActions {
  isRenewable: boolean;
  isRecoverable: boolean;
  isResumable: boolean;
}

/** On this computer, in force, and the last of its line. */
const isCurrent = ({ hkwCert, isRenewed, status }: HksCert) =>
  hkwCert !== undefined && !isRenewed && status === CertStatus.VALID;

const isWaiting = ({ hkwCert, needResume, status }: HksCert) =>
  !hkwCert && needResume === true && status === CertStatus.VALID;

const isRenewable = ({ isForImport, policy }: CertProfile, cert: HksCert) =>
  !isForImport && isCurrent(cert) && Misc.withinPeriod(cert.notAfter, policy.renewalWindowDays ?? 0);

const isRecoverable = ({ policy }: CertProfile, { hkwCert }: HksCert) =>
  policy.hkwRecover?.enable === true && !hkwCert;

export function getCertActions(profile: CertProfile, cert: HksCert): CertActions {
  return {
    isRenewable: isRenewable(profile, cert),
    isRecoverable: isRecoverable(profile, cert),
    isResumable: !profile.isForImport && !profile.policy.hkwRecover?.enable && isWaiting(cert),
  };
}

export function getProfileActions(profile: CertProfile): CertActions {
  const { isForImport, policy, hksCerts = [] } = profile;
  return {
    isRenewable: hksCerts.some((cert) => isRenewable(profile, cert)),
    isRecoverable: hksCerts.some((cert) => isRecoverable(profile, cert)),
    isResumable: !isForImport && !policy.keyEscrowed && hksCerts.some(isWaiting),
  };
}

/** The certificates that would have to be renewed one day that nobody knows. */
export function findCertsWithoutEnd({ isForImport, policy, hksCerts = [] }: CertProfile): HksCert[] {
  if (isForImport || !policy.renewalWindowDays) return [];
  return hksCerts.filter((cert) => isCurrent(cert) && !cert.notAfter);
}
