import { ActionType, CertStatus } from '../../../common/enums';
import { uniqueActionId } from '../../../common/notice';
import { notices } from '../../core/notices';
import type { Certificate } from '../../pki/certificate';
import { deletedCerts } from '../../server/records/deleted-certs';
import { HksCertManager } from '../../server/records/hks-cert-manager';
import { ProfileManager } from '../../server/records/profile-manager';
import type { CertManager } from '../cert-manager';
import { postOffer, postReplacement } from '../operations/offers';
import { forgetLostRequests } from '../operations/sent-requests';

/**
 * Offers anew at once what was on a token before its keys went: no check would before the lost certificate has expired.
 * The same goes for requests that wait for approval.
 */
export async function offerLost(
  registry: CertManager,
  held: readonly Certificate[],
  tokenHash: string,
): Promise<void> {
  // The system's store has copies of certificates whose keys lie elsewhere.
  const kept = registry.getAll().filter(({ keyStoreType }) => keyStoreType !== 'Platform');
  const isKept = ({ thumbprintSha256 }: Certificate) =>
    kept.some((each) => each.thumbprintSha256 === thumbprintSha256);
  const lost = held.filter((each) => !isKept(each));
  const profiles = await ProfileManager.getInstance().getAll(false, false);
  for (const matter of forgetLostRequests(tokenHash, profiles)) postOffer(matter);
  if (lost.length === 0) return;
  for (const record of await HksCertManager.getInstance().getAll(false, false, false)) {
    const isLost = lost.some(({ thumbprintSha256 }) => thumbprintSha256 === record.thumbprintSha256);
    if (!isLost || record.status !== CertStatus.VALID || record.isRenewed) continue;
    notices.removeUnique(uniqueActionId(ActionType.RenewCertAction, record.id));
    // Or a check would look for it on a card that isn't plugged in.
    deletedCerts.add(record.thumbprintSha256);
    const profile = profiles.find(({ id }) => id === record.certProfileId);
    if (profile && !profile.isForImport) postReplacement(profile, record);
  }
}
