/*
 * Removes superseded certificates from one token as a post-action and reports the outcome as a
 * `Result`. `execute` turns whatever the deletion throws into a failed result, then reloads the
 * token's certificates. The deletion goes ahead only when no other run is on record for the same
 * key, and one certificate that can't be deleted doesn't stop the rest.
 */
import type { PostActionRun } from '../../../common/post-action';
import type { Result } from '../../../common/result';
import { CertManager } from '../../certops/cert-manager';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { t } from '../../locales';
import { HksCertManager } from '../../server/records/hks-cert-manager';
import { TokenManager } from '../../token/token-manager';
import { PostActionRunCache } from './post-action-run-cache';

const log = Logger.getLogger('DeleteInactiveCertsAction');

/**
 * Deletes the certificates that a new one has made needless, keys included. Their thumbprints are the arguments of
 * the action. Without arguments it asks the web service for them.
 */
export class DeleteInactiveCertsAction {
  constructor(private readonly run: Omit<PostActionRun, 'id' | 'lastSeenError'>) {}

  async execute(): Promise<Result> {
    try {
      // The `await` matters: without it a rejection would bypass the `catch`, and the token would
      // be reloaded before the deletion is done.
      return await this.deleteInactiveCerts();
    } catch (error) {
      return { success: false, error: Misc.getErrMsg(error) };
    } finally {
      await this.loadToken();
    }
  }

  private async deleteInactiveCerts(): Promise<Result> {
    const { tokenId, scriptInfo } = this.run;
    // Only absent arguments lead to the query. An empty list stays empty and ends in success.
    const thumbprints = scriptInfo.args ?? (await this.findInactive());
    if (thumbprints.length === 0) return { success: true, error: '' };
    if (!this.isPostActionSuccess()) {
      return { success: false, error: t('delete-inactive-cert.pp-script-required') };
    }
    const token = TokenManager.getInstance().getToken(tokenId);
    const failed: string[] = [];
    let total = 0;
    for (const thumbprint of thumbprints) {
      const certificate = await token.findCertByThumbprint(thumbprint);
      // One that is no longer on the token is neither a failure nor part of the total: of three
      // thumbprints with one absent and one refused, the message counts 1 failed of 2.
      if (!certificate) continue;
      total++;
      const { success, error } = await token.deleteCert(certificate.id);
      if (success) continue;
      log.error(`deleteInactiveCerts():${thumbprint}: ${error}`);
      failed.push(thumbprint);
    }
    if (failed.length === 0) return { success: true, error: '' };
    const counts = { failedCertCount: failed.length, totalCertCount: total };
    const error = t('delete-inactive-cert.error-delete', { ...counts, failedThumbprints: failed.join(', ') });
    return { success: false, error };
  }

  /** The web service could not be asked when the certificate came. */
  private async findInactive(): Promise<string[]> {
    const { certId, tokenId } = this.run;
    const certificate = CertManager.getInstance().get(certId, tokenId);
    if (!certificate) throw new Error(t('error.postscript.target-cert-not-found'));
    const records = HksCertManager.getInstance();
    const record = await records.getCertBythumbprint(certificate.thumbprintSha256, false, true);
    // Without a record there is no profile to search by, so nothing is deleted.
    const inactive = record ? await records.getInactiveCerts(record.certProfileId, tokenId) : [];
    return inactive.map(({ thumbprintSha256 }) => thumbprintSha256);
  }

  /** An earlier failure of the deletion itself doesn't count. */
  private isPostActionSuccess(): boolean {
    const cache = PostActionRunCache.getInstance();
    const own = cache.find(this.run);
    // With no runs on record `every` is true. If this action has no run of its own there, a single
    // other run is enough to refuse.
    return cache.getBySpkiHash(this.run.certSpkiHash).every(({ id }) => id === own?.id);
  }

  private async loadToken(): Promise<void> {
    const hash = TokenManager.getInstance().tokens.get(this.run.tokenId)?.hash;
    if (hash) await CertManager.getInstance().loadByTokenHash(hash);
  }
}
