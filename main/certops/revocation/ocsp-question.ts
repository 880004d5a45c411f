import { randomBytes } from 'node:crypto';
import * as pkijs from 'pkijs';
import { octetString, toDer } from '../../pkcs11/keys/der';
import { cryptoEngine } from '../../pki/crypto-engine';

export const NONCE = '1.3.6.1.5.5.7.48.1.2';
const NONCE_LENGTH = 32;

/** What is asked of each responder: whether the issuer has revoked the certificate. */
export interface OcspQuestion {
  certificate: pkijs.Certificate;
  issuer: pkijs.Certificate;
  /** The value of the extension by which an answer proves that it is one to this question. */
  nonce: Uint8Array<ArrayBuffer>;
  /** An OCSPRequest of RFC 6960. */
  der: Uint8Array<ArrayBuffer>;
}

export async function buildOCSPRequest(
  certificate: pkijs.Certificate,
  issuer: pkijs.Certificate,
): Promise<OcspQuestion> {
  const request = new pkijs.OCSPRequest();
  // Responders with prepared answers know certificates by this algorithm alone (RFC 5019, section 2.1.1).
  const parameters = { hashAlgorithm: 'SHA-1', issuerCertificate: issuer };
  await request.createForCertificate(certificate, parameters, cryptoEngine);
  const nonce = toDer(octetString(randomBytes(NONCE_LENGTH)));
  request.tbsRequest.requestExtensions = [
    new pkijs.Extension({ extnID: NONCE, critical: false, extnValue: nonce.buffer }),
  ];
  return { certificate, issuer, nonce, der: toDer(request.toSchema(true)) };
}
