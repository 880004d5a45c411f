import { isWaiting } from '../../../common/cert-ops-result';
import type { HksEnrollRecord } from '../../../common/cert-profile';
import { ActionType, CertStatus, EnrollStatus } from '../../../common/enums';
import { isOver } from '../../certops/operations/profile-state';
import { findSent } from '../../certops/operations/renewal-proofs';
import { isSuccessTitle } from '../../certops/operations/result-notices';
import { certificateRegistry } from '../../server/records/certificate-registry';
import { deletedCerts } from '../../server/records/deleted-certs';
import { type HksCert, HksCertManager } from '../../server/records/hks-cert-manager';
import { HksEnrollManager } from '../../server/records/hks-enroll-manager';
import { ProfileManager } from '../../server/records/profile-manager';
import type { StoredNotice } from './notice-cache';

/**
 * Finds the notices that ask the user to get, renew or recover a certificate, or to wait for it, although that is over:
 * a backup was restored, say, another computer was faster, or the profile is no longer his.
 */
export async function findSettled(stored: readonly StoredNotice[]): Promise<StoredNotice[]> {
  const open = stored.filter(isOpen);
  if (open.length === 0) return [];
  const records = await HksCertManager.getInstance().getAll(false, false, false);
  const profiles = await ProfileManager.getInstance().getAll(false, false);
  const requests = await HksEnrollManager.getInstance()._getAll();
  return open.filter(({ uniqueId = '', actionParm }) => {
    const end = uniqueId.indexOf('-');
    const [name, id] = [uniqueId.slice(0, end), uniqueId.slice(end + 1)];
    const profileId = name === ActionType.EnrollCertAction ? id : actionParm?.['profileId'];
    // Without any, they haven't been read.
    if (profileId && profiles.length > 0 && !profiles.some((each) => each.id === profileId)) return true;
    if (name === ActionType.EnrollCertAction) {
      // It may be offered in place of a lost one, while another card still has its own.
      const others = actionParm?.['otherCertIds'];
      return records.some(
        (record) =>
          record.certProfileId === id &&
          isInUse(record) &&
          isOnToken(record) &&
          !(Array.isArray(others) && others.includes(record.id)),
      );
    }
    const record = records.find((each) => each.id === id);
    if (!record) return false;
    if (name === ActionType.RecoverKeyAction) return hasKey(record);
    return !(isInUse(record) || isRenewedLate(record, requests)) || isDeleted(record);
  });
}

/** Of notices that only ask for patience. */
const WAITING_MESSAGES = [
  'notice.msg.auto-enroll-needs-approval',
  'notice.msg.auto-enroll-waits-for-approval',
  'action.msg.issued-not-arrived',
];

function isOpen({ uniqueId = '', titleId, messageId, actionName }: StoredNotice): boolean {
  // The notice of a success bears the same name.
  if (isSuccessTitle(titleId)) return false;
  return (
    /^(RecoverKeyAction|RenewCertAction)-/.test(uniqueId) ||
    actionName === ActionType.EnrollCertAction ||
    WAITING_MESSAGES.includes(messageId)
  );
}

const isInUse = ({ status, isRenewed }: HksCert) => status === CertStatus.VALID && !isRenewed;

/** It is over, and its renewal still waits for approval or goes on now. */
function isRenewedLate(record: HksCert, requests: readonly HksEnrollRecord[]): boolean {
  const renewal = findSent(record.id, requests)?.status ?? '';
  return isOver(record) && (isWaiting(renewal) || renewal === EnrollStatus.READY);
}

const find = ({ thumbprintSha256 }: HksCert) =>
  certificateRegistry.getCertByThumbPrintSha256(thumbprintSha256);

/** A certificate may be here without its key. The system's store can show the public one, while the private one has gone. */
function hasKey(record: HksCert): boolean {
  const found = find(record);
  return Boolean(found?.keyStoreType === 'Platform' ? found.privateKey : found?.publicKeyId);
}

/** The system's store also has copies of certificates whose keys lie, or have lain, elsewhere. */
const isOnToken = (record: HksCert) => hasKey(record) && find(record)?.keyStoreType !== 'Platform';

const isDeleted = (record: HksCert) => !find(record) && deletedCerts.has(record.thumbprintSha256);
