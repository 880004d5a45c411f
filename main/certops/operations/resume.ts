/*
 * Brings an issued certificate from the stored records onto the token that holds its private key.
 * The stored PEM is parsed and checked against the token before a login is asked for. The key
 * search and the import then share that login, and only after them are the kept request forgotten,
 * the record marked as resumed and the post actions run. Success is set last, so a throw at any
 * step never reaches it.
 */
import type { CertOpsResult } from '../../../common/cert-ops-result';
import { t } from '../../locales';
import { Certificate } from '../../pki/certificate';
import { HksCertManager } from '../../server/records/hks-cert-manager';
import { UserInfoManager } from '../../server/records/user-info-manager';
import type { CertManager } from '../cert-manager';
import type { RepeatChoice } from '../types';
import { findArrived, importIssued } from './arrival';
import { connect } from './connection';
import { forgetRequest } from './kept-requests';
import { verifyKeySignAlg } from './key-algorithms';
import { runPostActions } from './post-actions';
import { repeat } from './repeat';
import { reportIn } from './report-in';
import { stayLoggedIn } from './stay-logged-in';

/**
 * Brings a certificate back to its key, which is still on the token. Throws when there is no such token or user.
 */
export function resume(registry: CertManager, choice: RepeatChoice): Promise<CertOpsResult> {
  const { profileId, hksCertId } = choice;
  const records = HksCertManager.getInstance();
  return repeat('resume', choice, async ({ token, profile, result }) => {
    await UserInfoManager.getInstance().getByAccountId(profile.accountId ?? '');
    return reportIn(result, async () => {
      await connect(profileId);
      const record = await records.get(hksCertId);
      if (!record?.cert) throw new Error('HksCert or cert not found');
      const wanted = Certificate.parsePEM(record.cert);
      verifyKeySignAlg(wanted, token);
      const isSynced = await stayLoggedIn(token, async () => {
        // Private objects on a token usually show only after login, so a search before it could
        // miss a key that is there.
        if (!(await token.findKeyByCert('private', wanted))) {
          throw new Error(t('error.resume-private-key-not-found'));
        }
        const issued = { certType: 'X509', cert: record.cert! } as const;
        return importIssued(registry, token, profile, result, issued);
      });
      // Not before the import: when that throws, the kept request stays for later checks to judge.
      forgetRequest(record.enrollmentId);
      try {
        await records.resumed(hksCertId);
      } catch (error) {
        // The certificate is on the token all the same.
        await registry.loadByTokenHash(token.hash);
        // Thrown on, so the post actions and the success mark are skipped.
        throw error;
      }
      const certificate = await findArrived(registry, token, result, wanted.thumbprintSha256);
      result.postActionResponse = await runPostActions(certificate, result, profile, isSynced);
      result.success = true;
    });
  });
}
