/*
 * Turns the text of a PKCS#10 request into a parsed one, and refuses with status 400 what can't be
 * read or carries a wrong signature. PEM text loses its armour and line breaks first and then
 * takes the same path as bare base64: decode, then the signature check.
 */
import * as pkijs from 'pkijs';
import { Refusal } from '../http/call';
import { isSignedBy, schemeOf } from './signatures';

const EXTENSION_REQUEST = '1.2.840.113549.1.9.14';

/** Reads a PKCS#10 request and refuses one that its own key hasn't signed. */
export function parseRequest(base64: string): pkijs.CertificationRequest {
  const request = decode(base64);
  const { subjectPublicKeyInfo, signatureAlgorithm, signatureValue } = request;
  const signature = new Uint8Array(signatureValue.valueBlock.valueHexView);
  // A verifier that throws, say on a key it can't load, counts as a wrong signature. The check
  // runs over the signed part of the request as it was received.
  const isValid = attempt(() =>
    isSignedBy(subjectPublicKeyInfo, schemeOf(signatureAlgorithm), request.tbsView, signature),
  );
  if (!isValid) throw new Refusal(400, "The certificate request's signature is wrong");
  return request;
}

/** The same for a request between its armour lines. */
export function parsePemRequest(pem: string): pkijs.CertificationRequest {
  const [, base64] =
    /^\s*-----BEGIN CERTIFICATE REQUEST-----([^-]+)-----END CERTIFICATE REQUEST-----\s*$/.exec(pem) ?? [];
  if (!base64) throw new Refusal(400, 'The certificate request must be PEM text');
  return parseRequest(base64.replace(/\s/g, ''));
}

function decode(base64: string): pkijs.CertificationRequest {
  // Buffer.from skips characters that aren't base64 without complaint, so the text is checked
  // first.
  const request = /^[A-Za-z0-9+/]+=*$/.test(base64)
    ? attempt(() => pkijs.CertificationRequest.fromBER(Buffer.from(base64, 'base64')))
    : undefined;
  if (!request) throw new Refusal(400, "The certificate request can't be read");
  return request;
}

function attempt<T>(work: () => T): T | undefined {
  try {
    return work();
  } catch {
    return undefined;
  }
}

export function requestedExtensions(request: pkijs.CertificationRequest): pkijs.Extension[] {
  const attribute = request.attributes?.find(({ type }) => type === EXTENSION_REQUEST);
  // A request without the attribute asks for no extensions, which is not an error.
  return attribute ? new pkijs.Extensions({ schema: attribute.values[0] }).extensions : [];
}
