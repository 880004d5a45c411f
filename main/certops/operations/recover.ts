/*
 * Fetches a certificate and its key from the web service and imports them into the token. The
 * recovery is noted as begun before the first connection, and the note is removed only when the
 * outcome is settled. In between, the local record and the profile are checked before anything is
 * requested, and the result is filled in step by step, with success set last.
 */
import type { CertOpsResult } from '../../../common/cert-ops-result';
import type { CertProfileRecord } from '../../../common/cert-profile';
import { t } from '../../locales';
import { Certificate } from '../../pki/certificate';
import { isRefusal } from '../../server/client/refusal-error';
import { HksCertManager } from '../../server/records/hks-cert-manager';
import { UserInfoManager } from '../../server/records/user-info-manager';
import type { BaseToken } from '../../token/base-token';
import type { CertManager } from '../cert-manager';
import type { RepeatChoice } from '../types';
import { findArrived, importIssued } from './arrival';
import { beginRecovery, endRecovery } from './begun-recoveries';
import { connect } from './connection';
import { verifyKeySignAlg } from './key-algorithms';
import { repeat } from './repeat';
import { reportIn } from './report-in';
import { stayLoggedIn } from './stay-logged-in';

/**
 * Brings back a certificate with the key that the web service keeps. Should the program end meanwhile, or the web service
 * not answer, the next check goes on. Throws when there is no such token.
 */
export function recover(registry: CertManager, choice: RepeatChoice): Promise<CertOpsResult> {
  const { profileId, hksCertId } = choice;
  return repeat('recover', choice, async ({ token, profile, result }) => {
    beginRecovery(token, hksCertId);
    // Tells whether to try again later. It is false while connecting, true once connected, and
    // false again if the recovery call fails without a refusal. With no connection, the recovery
    // therefore stays noted as begun.
    let isAnswered = false;
    await reportIn(result, async () => {
      const client = await connect(profileId);
      isAnswered = true;
      await UserInfoManager.getInstance().getByAccountId(profile.accountId ?? '');
      // Has to come before the request, so that a certificate that doesn't suit the token or the
      // profile never reaches the web service. A failure here counts as answered, and ends the
      // recovery.
      await assertRecoverable(token, profile, hksCertId);
      const issued = await stayLoggedIn(token, async () => {
        const recovered = await client.cert.recover({ certId: hksCertId }).catch((error) => {
          // A refusal is final, while a timeout, for instance, leaves open what happened. The
          // error is thrown on, as this only takes note of it.
          isAnswered = isRefusal(error);
          throw error;
        });
        // An empty answer is an answer too: isAnswered stays true and the recovery ends.
        if (!recovered) throw new Error('Error during key recovery');
        // Set before the import, so the result holds the certificate even if the import fails.
        result.certType = recovered.certType;
        result.certBody = recovered.cert;
        await importIssued(registry, token, profile, result, recovered);
        return recovered;
      });
      await findArrived(registry, token, result, issued.thumbprintSha256);
      result.success = true;
    });
    if (isAnswered) endRecovery(hksCertId);
    return result;
  });
}

async function assertRecoverable(
  token: BaseToken,
  { name: profName, policy }: CertProfileRecord,
  hksCertId: string,
): Promise<void> {
  const record = await HksCertManager.getInstance().get(hksCertId);
  if (!record?.cert) throw new Error('HksCert or cert not found');
  const certificate = Certificate.parsePEM(record.cert);
  if (!certificate.publicKey) throw new Error('Failed to get public key from HksCert');
  // The public key in the record is enough to tell whether the token can take the key, before the
  // key itself is requested.
  verifyKeySignAlg(certificate, token);
  if (!policy.hkwRecover?.enable) throw new Error(t('error.profile-not-recovery-enabled', { profName }));
}
