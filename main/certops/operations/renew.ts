import { type CertOpsResult, isWaiting } from '../../../common/cert-ops-result';
import type { CertProfileRecord } from '../../../common/cert-profile';
import { EnrollStatus } from '../../../common/enums';
import { getSignFormatFromKeyType, isPostQuantum } from '../../../common/key-family';
import { RENEWAL_PROOF } from '../../../common/web-service';
import { t } from '../../locales';
import type { Certificate } from '../../pki/certificate';
import { getSubjDnStr } from '../../pki/names';
import { type HksCert, HksCertManager } from '../../server/records/hks-cert-manager';
import { HksEnrollManager } from '../../server/records/hks-enroll-manager';
import { UserInfoManager } from '../../server/records/user-info-manager';
import type { BaseToken } from '../../token/base-token';
import { TokenManager } from '../../token/token-manager';
import type { CertManager } from '../cert-manager';
import type { RepeatChoice } from '../types';
import { findArrived, importIssued } from './arrival';
import { connect } from './connection';
import { findKeyFaults, getProfileKeySignAlgo, getSignatureAlgo } from './key-algorithms';
import { KeyPlace } from './key-place';
import { announceKeychain, generateRequest, type KeyRequest, toRequest } from './key-request';
import { isSoftwareKS } from './key-stores';
import { order } from './order';
import { runPostActions } from './post-actions';
import { dropProof, findSent, getProof, keepProof, type RenewalProof } from './renewal-proofs';
import { repeat } from './repeat';
import { reportIn } from './report-in';
import { stayLoggedIn } from './stay-logged-in';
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
      const old = await findOld(token, profile, hksCertId);
      const place = KeyPlace.find(token, profile);
      const sent =
        getProof(hksCertId) && findSent(hksCertId, await HksEnrollManager.getInstance().getAll(true));
      if (sent && isWaiting(sent.status)) {
        Object.assign(result, { enrollmentId: sent.enrollmentId, status: sent.status });
        return;
      }
      // The new key destroys the old one there. So the web service first has to show that it serves this computer, and
      // that nobody was faster.
      if (place) assertNotRenewed(await client.cert.get(hksCertId));
      if (showKeychainDialog) await announceKeychain('renew', { subject: old.subject });
      const arrival = await stayLoggedIn(token, async () => {
        // Before there is a new key: who can't use the old one needs none.
        const proof = await old.prove();
        const orderKey = () => {
          if (place && !keepProof(hksCertId, token, proof)) {
            throw new Error('The proof of the old key could not be saved');
          }
          return generateRequest(token, profile, key, hksCertId);
        };
        const request = (await findApproved(token, profile, sent)) ?? (await orderKey());
        const { csr, keyId } = request;
        const issued = await order(result, profile, request, {
          client,
          request: async (pem) => {
            if (request.answer) return request.answer;
            const answer = await client.cert.enrollForRenewal({ certId: hksCertId, csr: pem, tncAccepted });
            // Whatever keeps its certificate away, the next try goes on with it.
            if (answer) keepProof(hksCertId, token, proof, { csr, keyId, enrollmentId: answer.id });
            return answer;
          },
          issue: (enrollmentId) => client.cert.renew({ enrollmentId, ...proof }),
        });
        if (!issued) {
          if (!isWaiting(result.status)) throw new Error('Enrollment status is not in READY state');
          return undefined;
        }
        return { issued, isSynced: await importIssued(registry, token, profile, result, issued) };
      });
      if (!arrival) return;
      dropProof(hksCertId);
      const certificate = await findArrived(registry, token, result, arrival.issued.thumbprintSha256);
      result.postActionResponse = await runPostActions(certificate, result, profile, arrival.isSynced);
      result.success = true;
    });
  });
}

/** The request of an earlier renewal, once somebody has approved it. The key of any other goes. */
async function findApproved(
  token: BaseToken,
  profile: CertProfileRecord,
  sent: ReturnType<typeof findSent>,
): Promise<KeyRequest | undefined> {
  if (!sent) return undefined;
  const { csr, keyId, enrollmentId: id, status } = sent;
  const request = toRequest(token, profile, csr, keyId);
  if (status === EnrollStatus.READY && request.hasKey()) return { ...request, answer: { id, status } };
  if (status !== EnrollStatus.ISSUED) await request.discard();
  return undefined;
}

interface Old {
  subject: string;
  prove(): Promise<RenewalProof>;
}

async function findOld(target: BaseToken, profile: CertProfileRecord, hksCertId: string): Promise<Old> {
  const record = await HksCertManager.getInstance().get(hksCertId);
  if (!record) throw new Error('HksCert not found');
  const { hkwCert: certificate, subjectMap } = record;
  const subject = getSubjDnStr(subjectMap);
  const kept = getProof(hksCertId);
  if (!kept && !certificate) {
    throw new Error(
      isSoftwareKS(profile)
        ? t('error.renew-cert-not-found-software-token')
        : t('error.renew-cert-not-found-hardware-token'),
    );
  }
  assertNotRenewed(record);
  return { subject, prove: async () => kept ?? prove(target, profile, certificate!) };
}

function assertNotRenewed(record: Pick<HksCert, 'isRenewed'> | undefined): void {
  if (record?.isRenewed) throw new Error(t('error.renew-cert-has-already-been-renewed'));
}

/** Shows the web service that the old key is here. */
async function prove(
  target: BaseToken,
  { x509 }: CertProfileRecord,
  { id, tokenId, keyType }: Certificate,
): Promise<RenewalProof> {
  const token = tokenId === target.id ? target : TokenManager.getInstance().getToken(tokenId);
  // The profile may ask for another kind of key by now.
  const signAlgo = getSignatureAlgo(keyType, x509.signature?.name ?? '');
  const format = getSignFormatFromKeyType(keyType, signAlgo.includes('PSS'));
  const { success, error, datab64 } = await token.sign({
    certId: id,
    sigAlgo: signAlgo,
    format,
    datab64: Buffer.from(RENEWAL_PROOF).toString('base64'),
  });
  if (!success) throw new Error(`Failed to sign with cert with error=${error}`);
  return {
    toBeSignedString: RENEWAL_PROOF,
    signatureBase64: datab64,
    signatureAlgorithm: isPostQuantum(keyType) ? undefined : signAlgo,
  };
}
