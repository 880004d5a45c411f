import type { CertProfileRecord } from '../../../common/cert-profile';
import { CertStatus, EnrollStatus, PolicyKSType } from '../../../common/enums';
import type { HksCert } from '../../server/records/hks-cert-manager';
import { findLast } from '../../server/records/hks-enroll-manager';
import { hasLostKey } from './key-stores';
import type { AllRecords } from './profile-checks';

/** How a profile stands on this computer, as far as its certificate goes. */
export type ProfileState =
  /** Nobody asks for it, now or later: its certificates come from files. */
  | { name: 'for import' }
  /** It is here and can be used. */
  | { name: 'served' }
  /**
   * It was asked for: somebody has yet to approve it, or it is still to be issued. Where the request itself got no answer, a
   * web service that leaves it at "READY" once it is approved is never asked to issue it.
   */
  | { name: 'requested' }
  /** It is valid on another computer, and there is to be only one. */
  | { name: 'elsewhere' }
  /** It is here, but another key has taken the place of its own. */
  | { name: 'without key'; cert: HksCert }
  /** `last` is what the latest request has brought, if anything. */
  | { name: 'missing'; last: HksCert | undefined };

/** @param isFetched whether a certificate was issued before and has just been fetched. It may wait for a PIN. */
export async function findProfileState(
  profile: CertProfileRecord,
  { certs, enrollments }: Pick<AllRecords, 'certs' | 'enrollments'>,
  isFetched: (cert: HksCert) => Promise<boolean>,
): Promise<ProfileState> {
  if (profile.isForImport === true) return { name: 'for import' };
  const request = findLast(enrollments, profile.id);
  const last = request && certs.find(({ enrollmentId }) => enrollmentId === request.id);
  const isLastHere = request?.status === EnrollStatus.ISSUED && last?.hkwCert !== undefined;

  if (certs.some((cert) => isInUseHere(cert, profile.id))) {
    // The latest request can be that of a renewal, and leaves the old certificate in use. Or another computer has sent it.
    if (!isLastHere) return { name: 'served' };
  } else if (last?.status === CertStatus.VALID && hasLostKey(last) && !(await isFetched(last))) {
    return { name: 'without key', cert: last };
  }

  switch (request?.status) {
    case undefined:
    case EnrollStatus.DELETED:
    case EnrollStatus.EXPIRED:
    case EnrollStatus.REJECTED:
      return { name: 'missing', last };
    case EnrollStatus.READY:
      // Where nobody has to approve it, its certificate should have come at once: that failed.
      return profile.policy.manualApproval ? { name: 'requested' } : { name: 'missing', last };
    case EnrollStatus.ISSUED:
      if (!last) return { name: 'requested' };
      return findStateOfIssued(profile, last, isLastHere || (await isFetched(last)));
    default:
      // "NEW", "LOCKED" and "PENDING", and what only later web services know.
      return { name: 'requested' };
  }
}

/** Whether it serves the profile on this computer. */
export function isInUseHere(cert: HksCert, profileId: string): boolean {
  const { certProfileId, status, isRenewed, hkwCert } = cert;
  const isInUse = certProfileId === profileId && status === CertStatus.VALID && !isRenewed;
  return isInUse && hkwCert !== undefined && !hasLostKey(cert);
}

/** Whether it has ended, or was revoked, and no other one has taken its place. */
export const isOver = ({ status, isRenewed }: HksCert): boolean =>
  !isRenewed && (status === CertStatus.EXPIRED || status === CertStatus.REVOKED);

const OWN_TO_EACH_COMPUTER: readonly string[] = [PolicyKSType.HVSWKS, PolicyKSType.OSKS, PolicyKSType.TPM];

function findStateOfIssued({ policy }: CertProfileRecord, last: HksCert, isHere: boolean): ProfileState {
  const { allowDuplicate, allowedKeyStores = [] } = policy;
  switch (last.status) {
    case CertStatus.EXPIRED:
    case CertStatus.REVOKED:
    case CertStatus.DELETED:
      return { name: 'missing', last };
    case CertStatus.VALID:
    case CertStatus.SUSPENDED: {
      if (isHere) return { name: 'served' };
      const mayHaveOwn = allowDuplicate && allowedKeyStores.some((id) => OWN_TO_EACH_COMPUTER.includes(id));
      return mayHaveOwn ? { name: 'missing', last } : { name: 'elsewhere' };
    }
    default:
      throw new Error(`Unknown cert status:${last.status}`);
  }
}
