/*
 * Asks the OCSP responders named in a certificate about its revocation. checkOCSP collects the
 * addresses and the issuer and builds one question, which askAll puts to the responders in turn
 * until `ask` returns a verdict. An answer is read, then its signature is checked, and only then
 * is its content judged. Failures along the way become error verdicts or lead to the next
 * responder.
 */
import type { RevocationResult } from '../../../common/revocation';
import { Logger } from '../../core/logger';
import { Manager } from '../../core/manager';
import { Misc } from '../../core/misc';
import { once } from '../../core/once';
import type { Certificate } from '../../pki/certificate';
import { accessAddresses, fetchIssuer } from './authorities';
import { download } from './download';
import { isAuthentic, judge, readAnswer } from './ocsp-answer';
import { buildOCSPRequest, type OcspQuestion } from './ocsp-question';
import { parseCertificate } from './parse-certificate';
import { failed, unavailable } from './verdicts';

const log = Logger.getLogger('OCSPManager');

/**
 * The access method that marks a responder's address in the authority information access
 * extension.
 */
const OCSP = '1.3.6.1.5.5.7.48.1';

/** Asks the responders that a certificate names whether it is revoked. */
export class OCSPManager extends Manager {
  static readonly getInstance = once(() => new OCSPManager());

  /** Never throws. */
  async checkOCSP({ pem }: Pick<Certificate, 'pem'>): Promise<RevocationResult> {
    try {
      if (!pem) return failed('OCSP', 'ocsp.missingPem');
      const certificate = parseCertificate(pem);
      if (!certificate) return failed('OCSP', 'ocsp.parseFailed');
      const addresses = accessAddresses(certificate, OCSP);
      // No addresses at all and an empty list get different messages, but both are "unavailable"
      // and not errors, so a good verdict from the CRL can still make the certificate valid.
      if (!addresses) return unavailable('OCSP', 'ocsp.missingOCSPExtension');
      if (addresses.length === 0) return unavailable('OCSP', 'ocsp.urlnotfound');
      const issuer = await fetchIssuer(certificate);
      if (!issuer) return failed('OCSP', 'ocsp.issuerUnavailable');
      // Without this `await`, a rejection from askAll would pass by the catch below and reach the
      // caller.
      return await askAll(addresses, await buildOCSPRequest(certificate, issuer));
    } catch (error) {
      log.error(`checkOCSP():${Misc.getErrMsg(error)}`);
      return failed('OCSP', 'ocsp.errorFetchingOcsp');
    }
  }
}

/** The first verdict counts, and so does the first signature that is wrong. */
async function askAll(addresses: string[], question: OcspQuestion): Promise<RevocationResult> {
  for (const url of addresses) {
    try {
      const verdict = await ask(url, question);
      // An error verdict ends the loop as well: when an answer says only "unknown", `judge`
      // returns a failure, and no further responder is asked.
      if (verdict) return verdict;
      log.warn(`askAll():No answer that counts from ${url}`);
    } catch (error) {
      log.warn(`askAll():No answer from ${url}: ${Misc.getErrMsg(error)}`);
    }
  }
  return failed('OCSP', 'ocsp.invalidResponse');
}

async function ask(url: string, question: OcspQuestion): Promise<RevocationResult | undefined> {
  const headers = { 'Content-Type': 'application/ocsp-request' };
  const { status, data } = await download({ url, method: 'POST', headers, body: question.der });
  const answer = status === 200 ? readAnswer(data) : undefined;
  if (!answer) return undefined;
  // Comes before `judge`, which looks at the nonce, the dates and the certificate's identity but
  // not at the signature.
  if (!(await isAuthentic(answer, question.issuer))) return failed('OCSP', 'ocsp.verificationFailed');
  return judge(answer, question);
}
