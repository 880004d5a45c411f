import type { CertOpsResult } from '../../../common/cert-ops-result';
import type { CertProfileRecord } from '../../../common/cert-profile';
import { EnrollStatus } from '../../../common/enums';
import { getSignFormatFromKeyType, isPostQuantum } from '../../../common/key-family';
import { RENEWAL_PROOF, type RenewRequest } from '../../../common/web-service';
import { t } from '../../locales';
import type { Certificate } from '../../pki/certificate';
import { getSubjDnStr } from '../../pki/names';
import { csr2pem } from '../../pki/pem';
import { type HksCert, HksCertManager } from '../../server/records/hks-cert-manager';
import { UserInfoManager } from '../../server/records/user-info-manager';
import type { BaseToken } from '../../token/base-token';
import { TokenManager } from '../../token/token-manager';
import type { CertManager } from '../cert-manager';
import type { RepeatChoice } from '../types';
import { findArrived, importIssued } from './arrival';
import { connect } from './connection';
import { findKeyFaults, getProfileKeySignAlgo, getSignatureAlgo } from './key-algorithms';
import { announceKeychain, generateRequest } from './key-request';
import { getSlot, isSoftwareKS } from './key-stores';
import { runPostActions } from './post-actions';
import { repeat } from './repeat';
import { reportIn } from './report-in';
import { isWithoutTerms, TERMS_NOT_ACCEPTED } from './terms';

/**
 * Gets a new certificate with a new key in place of one that nears its end. The old one and its key stay on their
 * token. Throws when there is no such token or user, or when the profile asks for an unknown kind of key.
 */
export function renew(registry: CertManager, choice: RepeatChoice): Promise<CertOpsResult> {
  const { profileId, hksCertId, showKeychainDialog, tncAccepted = false } = choice;
  return repeat('renew', choice, async ({ token, profile, result }) => {
    await UserInfoManager.getInstance().getByAccountId(profile.accountId ?? '');
    const key = getProfileKeySignAlgo(profile);
    return reportIn(result, async () => {
      const client = await connect(profileId);
      const faults = findKeyFaults(token, key);
      if (isWithoutTerms(profile, tncAccepted)) faults.push(TERMS_NOT_ACCEPTED);
      if (faults.length > 0) throw new Error(faults.at(-1));
      const old = await findOld(profile, hksCertId);
      // On a YubiKey the new key can take the old one's place. So the web service first has to show that it serves
      // this computer, and that nobody was faster.
      if (getSlot(token, profile)) assertNotRenewed(await client.cert.get(hksCertId));
      if (showKeychainDialog) await announceKeychain('renew', { subject: old.subject });
      // Before there is a new key: who can't use the old one needs none.
      const proof = await prove(token, profile, old.certificate);

      result.csr = await generateRequest(token, profile, key);
      const request = { certId: hksCertId, csr: csr2pem(result.csr), tncAccepted };
      const enrollment = await client.cert.enrollForRenewal(request);
      if (!enrollment) throw new Error('Error during enrollment');
      result.enrollmentId = enrollment.id;
      result.status = enrollment.status;
      if (enrollment.status !== EnrollStatus.READY) {
        throw new Error('Enrollment status is not in READY state');
      }
      const issued = await client.cert.renew({ enrollmentId: enrollment.id, ...proof });
      if (!issued) throw new Error('Error during pickup certificate');
      result.certType = issued.certType;
      result.certBody = issued.cert;

      const isSynced = await importIssued(registry, token, profile, result, issued);
      const certificate = await findArrived(registry, token, result, issued.thumbprintSha256);
      result.postActionResponse = await runPostActions(certificate, result, profile, isSynced);
      result.success = true;
    });
  });
}

async function findOld(
  profile: CertProfileRecord,
  hksCertId: string,
): Promise<{ certificate: Certificate; subject: string }> {
  const record = await HksCertManager.getInstance().get(hksCertId);
  if (!record) throw new Error('HksCert not found');
  const { hkwCert: certificate, subjectMap } = record;
  if (!certificate) {
    const place = isSoftwareKS(profile) ? 'software' : 'hardware';
    throw new Error(t(`error.renew-cert-not-found-${place}-token`));
  }
  assertNotRenewed(record);
  return { certificate, subject: getSubjDnStr(subjectMap) };
}

function assertNotRenewed(record: Pick<HksCert, 'isRenewed'> | undefined): void {
  if (record?.isRenewed) throw new Error(t('error.renew-cert-has-already-been-renewed'));
}

/** Shows the web service that the old key is here. */
async function prove(
  target: BaseToken,
  { x509 }: CertProfileRecord,
  { id, tokenId, keyType }: Certificate,
): Promise<Omit<RenewRequest, 'enrollmentId'>> {
  const token = tokenId === target.id ? target : TokenManager.getInstance().getToken(tokenId);
  // The profile may ask for another kind of key by now.
  const signAlgo = getSignatureAlgo(keyType, x509.signature?.name ?? '');
  const format = getSignFormatFromKeyType(keyType, signAlgo.includes('PSS'));
  const data = Buffer.from(RENEWAL_PROOF).toString('base64');
  const { success, error, datab64 } = await token.sign(id, signAlgo, format, data);
  if (!success) throw new Error(`Failed to sign with cert with error=${error}`);
  return {
    toBeSignedString: RENEWAL_PROOF,
    signatureBase64: datab64,
    signatureAlgorithm: isPostQuantum(keyType) ? undefined : signAlgo,
  };
}
