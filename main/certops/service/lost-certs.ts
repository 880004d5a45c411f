import { ActionType, CertStatus } from '../../../common/enums';
import { uniqueActionId } from '../../../common/notice';
import { notices } from '../../core/notices';
import type { Certificate } from '../../pki/certificate';
import { deletedCerts } from '../../server/records/deleted-certs';
import { type HksCert, HksCertManager } from '../../server/records/hks-cert-manager';
import { ProfileManager } from '../../server/records/profile-manager';
import type { BaseToken } from '../../token/base-token';
import type { CertManager } from '../cert-manager';
import { postOffer, postReplacement } from '../operations/offers';
import { findOwnCerts } from '../operations/resume-check';
import { forgetLostRequests } from '../operations/sent-requests';

/**
 * Offers anew at once what was on a token before its keys went: no check would before the lost certificate has expired.
 * The same goes for requests that wait for approval. True when the token has keys again whose certificates aren't there:
 * a check brings them.
 */
export async function offerLost(
  registry: CertManager,
  held: readonly Certificate[],
  tokenHash: string,
  token: BaseToken | undefined,
): Promise<boolean> {
  const records = await HksCertManager.getInstance().getAll(false, false, false);
  const inUse = records.filter(({ status, isRenewed }) => status === CertStatus.VALID && !isRenewed);
  // The system's store has copies of certificates whose keys lie elsewhere.
  const kept = registry.getAll().filter(({ keyStoreType }) => keyStoreType !== 'Platform');
  const missing = inUse.filter((record) => !includes(kept, record));
  const awaited = token ? await findOwnCerts(token, missing) : [];
  // It may have been lost before.
  for (const { thumbprintSha256 } of awaited) deletedCerts.remove(thumbprintSha256);

  const lost = missing.filter((record) => includes(held, record) && !awaited.includes(record));
  // Who has another one on this token misses none. Nor does who gets back from a backup what went earlier.
  const here = registry.getCertsByTokenHash(tokenHash);
  const gone = missing.filter((record) => lost.includes(record) || deletedCerts.has(record.thumbprintSha256));
  const others = inUse.filter((record) => !gone.includes(record) && !includes(here, record));
  const otherCertIds = others.map(({ id }) => id);
  const profiles = await ProfileManager.getInstance().getAll(false, false);
  for (const matter of forgetLostRequests(tokenHash, profiles)) postOffer({ ...matter, otherCertIds });
  for (const record of lost) {
    notices.removeUnique(uniqueActionId(ActionType.RenewCertAction, record.id));
    // Or a check would look for it on a card that isn't plugged in.
    deletedCerts.add(record.thumbprintSha256);
    const profile = profiles.find(({ id }) => id === record.certProfileId);
    if (profile && !profile.isForImport) postReplacement(profile, record, otherCertIds);
  }
  return awaited.length > 0;
}

const includes = (certificates: readonly Certificate[], { thumbprintSha256 }: HksCert) =>
  certificates.some((each) => each.thumbprintSha256 === thumbprintSha256);
