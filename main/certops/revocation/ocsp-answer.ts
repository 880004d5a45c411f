import * as asn1js from 'asn1js';
import * as pkijs from 'pkijs';
import type { RevocationResult } from '../../../common/revocation';
import { cryptoEngine } from '../../pki/crypto-engine';
import { decodeCertificate } from '../../pki/decode-certificate';
import { derElements, joinElements } from '../../pki/der-elements';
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
  const { result } = asn1js.fromBER(der, { parseEmbedded: false });
  const { responseStatus, responseBytes } = new pkijs.OCSPResponse({ schema: result });
  if (responseStatus.valueBlock.valueDec !== SUCCESSFUL || !responseBytes) return undefined;
  const [response] = derElements(new Uint8Array(responseBytes.response.valueBlock.valueHexView));
  const [signed, algorithm, signature, certificates] = response ? derElements(response.content) : [];
  if (!signed || !algorithm || !signature) throw new Error('The bytes are no OCSP response');
  const answer = pkijs.BasicOCSPResponse.fromBER(joinElements(signed.der, algorithm.der, signature.der));
  answer.certs = certificates ? readFirst(certificates.content) : [];
  return answer;
}

function readFirst(wrapped: Uint8Array<ArrayBuffer>): pkijs.Certificate[] {
  const found: pkijs.Certificate[] = [];
  const [list] = derElements(wrapped);
  for (const { der } of list ? derElements(list.content) : []) {
    if (found.length === MAX_CERTIFICATES) break;
    found.push(decodeCertificate(der));
  }
  return found;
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
  const { certs: certificates = [] } = answer;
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
  const [code] = reason instanceof asn1js.Constructed ? reason.valueBlock.value : [];
  return revoked('OCSP', time.toDate(), code);
}
