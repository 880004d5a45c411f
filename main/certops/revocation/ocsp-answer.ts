import * as asn1js from 'asn1js';
import * as pkijs from 'pkijs';
import type { RevocationResult } from '../../../common/revocation';
import { cryptoEngine } from '../../pki/crypto-engine';
import { findAuthoritiesAbove, isCertifiedBy, isSignedWith } from './authorities';
import { isCurrent } from './freshness';
import { NONCE, type OcspQuestion } from './ocsp-question';
import { failed, revoked } from './verdicts';

/** The answers of OCSP responders (RFC 6960), and whether they count. */

const SUCCESSFUL = 0;
const OCSP_SIGNING = '1.3.6.1.5.5.7.3.9';

/** Responders send one certificate, some the chain above it too. */
const MAX_CERTIFICATES = 10;
/** Without a nonce and a next update, nothing else tells an answer from one that somebody has kept. */
const MAX_AGE_MS = 24 * 60 * 60_000;

/** Nothing when the responder refuses to answer. */
export function readAnswer(der: Uint8Array): pkijs.BasicOCSPResponse | undefined {
  const { responseStatus, responseBytes } = pkijs.OCSPResponse.fromBER(new Uint8Array(der));
  if (responseStatus.valueBlock.valueDec !== SUCCESSFUL || !responseBytes) return undefined;
  return pkijs.BasicOCSPResponse.fromBER(new Uint8Array(responseBytes.response.valueBlock.valueHexView));
}

/**
 * Whether the issuer has signed the answer, or a responder whom the issuer or an authority above it has certified for
 * this purpose.
 */
export async function isAuthentic(
  answer: pkijs.BasicOCSPResponse,
  issuer: pkijs.Certificate,
): Promise<boolean> {
  const isSignedBy = (signer: pkijs.Certificate) =>
    isSignedWith(signer, answer.tbsResponseData.tbsView, answer.signature, answer.signatureAlgorithm);
  if (isSignedBy(issuer)) return true;
  const certificates = (answer.certs ?? []).slice(0, MAX_CERTIFICATES);
  for (const signer of certificates.filter(isResponder)) {
    if (!isSignedBy(signer)) continue;
    if (isCertifiedBy(signer, [issuer], certificates)) return true;
    if (isCertifiedBy(signer, await findAuthoritiesAbove(issuer), certificates)) return true;
  }
  return false;
}

function isResponder({ extensions = [] }: pkijs.Certificate): boolean {
  const purposes = extensions.find(({ extnID }) => extnID === pkijs.id_ExtKeyUsage)?.parsedValue;
  return purposes instanceof pkijs.ExtKeyUsage && purposes.keyPurposes.includes(OCSP_SIGNING);
}

/** Nothing when the answer is about other certificates, or an earlier one that somebody has kept. */
export async function judge(
  { tbsResponseData }: pkijs.BasicOCSPResponse,
  question: OcspQuestion,
): Promise<RevocationResult | undefined> {
  const nonce = tbsResponseData.responseExtensions?.find(({ extnID }) => extnID === NONCE);
  if (nonce && !Buffer.from(question.nonce).equals(nonce.extnValue.valueBlock.valueHexView)) return undefined;
  const answers: pkijs.SingleResponse[] = [];
  for (const single of tbsResponseData.responses) {
    const isNew = nonce || single.nextUpdate || Date.now() - single.thisUpdate.getTime() < MAX_AGE_MS;
    if (isNew && isCurrent(single) && (await isAbout(single, question))) answers.push(single);
  }
  if (answers.length === 0) return undefined;
  const verdicts = answers.map(({ certStatus }) => toVerdict(certStatus));
  return verdicts.find((verdict) => verdict !== undefined) ?? failed('OCSP', 'ocsp.invalidResponse');
}

/** The responder chooses the hash algorithm in which it names the certificate. */
async function isAbout(
  { certID }: pkijs.SingleResponse,
  { certificate, issuer }: OcspQuestion,
): Promise<boolean> {
  const algorithm = cryptoEngine.getAlgorithmByOID(certID.hashAlgorithm.algorithmId);
  if (!('name' in algorithm)) return false;
  const parameters = { hashAlgorithm: algorithm.name, issuerCertificate: issuer };
  return certID.isEqual(await pkijs.CertID.create(certificate, parameters, cryptoEngine));
}

/** CertStatus of RFC 6960, section 4.2.1. Nothing for "unknown". */
function toVerdict(status: asn1js.BaseBlock): RevocationResult | undefined {
  if (status.idBlock.tagNumber === 0) return { source: 'OCSP', result: 'good' };
  if (status.idBlock.tagNumber !== 1 || !(status instanceof asn1js.Constructed)) return undefined;
  const [time, reason] = status.valueBlock.value;
  if (!(time instanceof asn1js.GeneralizedTime)) return undefined;
  const code = reason instanceof asn1js.Constructed ? reason.valueBlock.value[0] : undefined;
  return revoked(
    'OCSP',
    time.toDate(),
    code instanceof asn1js.Enumerated ? code.valueBlock.valueDec : undefined,
  );
}
