import { ActionType, CertStatus } from '../../../common/enums';
import { uniqueActionId } from '../../../common/notice';
import { CertMgmtService } from '../../certops/cert-mgmt-service';
import { notices } from '../../core/notices';
import type { Certificate } from '../../pki/certificate';
import { TokenManager } from '../../token/token-manager';
import { PostActionRunCache } from './post-action-run-cache';

const noticeId = (spkiHash: string) => uniqueActionId(ActionType.RunScriptsAction, spkiHash);

/** Offers to run again what failed before the program's last end. */
export function showRerunNotification(): void {
  const cache = PostActionRunCache.getInstance();
  const certificates = CertMgmtService.getInstance().getAll();
  const hashes = new Set(cache.getAll().map(({ certSpkiHash }) => certSpkiHash));
  for (const certSpkiHash of hashes) {
    const runs = cache.getBySpkiHash(certSpkiHash);
    const owners = certificates.filter(({ spkiHash }) => spkiHash === certSpkiHash);
    // A token that isn't plugged in may still have it.
    if (owners.length === 0) continue;
    // A renewed certificate may share its key with the one before, and another token may have a copy.
    const current = owners.filter(({ status }) => status !== CertStatus.EXPIRED);
    const hasRun = ({ tokenId }: Certificate) => runs.some((run) => run.tokenId === tokenId);
    const certificate = current.findLast(hasRun) ?? current.at(-1);
    if (!certificate) {
      cache.drop(runs);
      notices.removeUnique(noticeId(certSpkiHash));
      continue;
    }
    const { id: certId, tokenId, serial } = certificate;
    const action = notices.createAction(ActionType.RunScriptsAction);
    const messageParm = { subject: certificate.getSubjectStr(), serial };
    const actionParm = { tokenId, certId, certSpkiHash };
    notices.post(Object.assign(action, { messageParm, actionParm, uniqueId: noticeId(certSpkiHash) }));
  }
}

/** Withdraws the offer once nothing is left to run. */
export function settleRerunNotification(spkiHash: string): void {
  if (PostActionRunCache.getInstance().getBySpkiHash(spkiHash).length === 0) {
    notices.removeUnique(noticeId(spkiHash));
  }
}

/** A certificate was deleted. Its failed runs stay: another token may have it too. */
export async function cleanUpOnDelete(
  thumbprintSha256: string,
  spkiHash: string,
  tokenId: string,
): Promise<void> {
  const token = TokenManager.getInstance().tokens.get(tokenId);
  if (!token || (await token.findCertByThumbprint(thumbprintSha256))) return;
  notices.removeUnique(noticeId(spkiHash));
}
