/*
 * Answers two kinds of request: OCSP queries, and downloads of an authority's certificate or
 * revocation list. Lists and OCSP answers are worked out from the recorded certificates at the
 * time of the call and signed with the key of the authority concerned, so a change in the state
 * shows in the next answer. An OCSP query goes through readRequest, then findIssuer, then statusOf
 * for its certificates, and toReply wraps the outcome.
 */
import { createHash } from 'node:crypto';
import * as asn1js from 'asn1js';
import * as pkijs from 'pkijs';
import { engine } from '../certificates';
import { type Call, Refusal, Reply } from '../http/call';
import type { Route } from '../http/route';
import type { AuthorityId, Revocation } from '../state';
import type { World } from '../world';
import { type Authority, extension, hashName, isAuthorityId, toDer } from './authorities';

/** Tells what became of certificates: OCSP (RFC 6960), revocation lists (RFC 5280) and issuer certificates. */
export const revocationRoutes: Route[] = [
  { method: 'POST', path: '/ocsp', handle: answerOcsp },
  { method: 'GET', path: '/ca/:file', handle: sendFile },
];

/** Short, so that a revocation shows soon. */
const VALID_FOR_MS = 60_000;

const NONCE = '1.3.6.1.5.5.7.48.1.2';
const REASON = '2.5.29.21';

async function sendFile(world: World, call: Call): Promise<Reply> {
  // A name that doesn't match falls back to an id that no authority has, and so ends in the same
  // 404 as an unknown one. Past that check, kind is either "cer" or "crl".
  const [, id = '', kind] = /^(\w+)\.(cer|crl)$/.exec(call.segments.file ?? '') ?? [];
  if (!isAuthorityId(id)) throw new Refusal(404, 'There is no such file');
  const authority = await world.authorities.get(id);
  return kind === 'cer'
    ? Reply.file('application/pkix-cert', toDer(authority.certificate))
    : Reply.file('application/pkix-crl', toDer(await writeList(world, authority)));
}

async function writeList(world: World, authority: Authority): Promise<pkijs.CertificateRevocationList> {
  const revoked = world.state.certificates.flatMap(({ record, revocation, authority: issuer }) =>
    revocation && issuer === authority.id ? [toEntry(record.serialNumber, revocation)] : [],
  );
  const now = Date.now();
  // Version 1 means v2 of the list format, which entry extensions need. With nothing revoked the
  // field is left out, since RFC 5280 doesn't allow an empty list there.
  const list = new pkijs.CertificateRevocationList({
    version: 1,
    issuer: authority.certificate.subject,
    thisUpdate: new pkijs.Time({ value: new Date(now) }),
    nextUpdate: new pkijs.Time({ value: new Date(now + VALID_FOR_MS) }),
    ...(revoked.length > 0 && { revokedCertificates: revoked }),
  });
  // keyFor without a scheme and hashName(undefined) both settle on SHA-256, and the two have to
  // agree.
  await list.sign(await authority.keyFor(), hashName(undefined), engine);
  return pkijs.CertificateRevocationList.fromBER(list.toSchema(true).toBER());
}

/**
 * The reason is compared with undefined because 0 is a valid reason code, which a test for truth
 * would lose.
 */
function toEntry(serialNumber: string, { at, reason }: Revocation): pkijs.RevokedCertificate {
  return new pkijs.RevokedCertificate({
    userCertificate: new asn1js.Integer({ valueHex: new Uint8Array(Buffer.from(serialNumber, 'hex')) }),
    revocationDate: new pkijs.Time({ value: new Date(at) }),
    ...(reason !== undefined && {
      crlEntryExtensions: new pkijs.Extensions({
        extensions: [extension(REASON, new asn1js.Enumerated({ value: reason }))],
      }),
    }),
  });
}

async function answerOcsp(world: World, call: Call): Promise<Reply> {
  const { tbsRequest } = readRequest(call.body);
  const ids = tbsRequest.requestList.map(({ reqCert }) => reqCert);
  const issuers = await Promise.all(ids.map((id) => findIssuer(world, id)));
  // One key signs the whole answer, so all certificates must have come from the same authority.
  const signer = issuers[0];
  // Comparing by identity works because Authorities.get hands out one object per id. An empty
  // request has no signer, and an unknown issuer gives undefined; both end here, as does a query
  // that mixes certificates of "ecdsa" and "rsa".
  if (!signer || issuers.some((issuer) => issuer !== signer)) return toReply(UNAUTHORIZED);

  const now = wholeSeconds(Date.now());
  // The nonce goes back as it came, so that the client can tie the answer to its request; other
  // request extensions are dropped. The issuer signs in its own name, so no separate responder
  // certificate is attached.
  const response = new pkijs.BasicOCSPResponse({
    tbsResponseData: new pkijs.ResponseData({
      responderID: signer.certificate.subject,
      producedAt: new Date(now),
      responses: ids.map(
        (certID) =>
          new pkijs.SingleResponse({
            certID,
            certStatus: statusOf(world, signer.id, certID),
            thisUpdate: new Date(now),
            nextUpdate: new Date(now + VALID_FOR_MS),
          }),
      ),
      responseExtensions: tbsRequest.requestExtensions?.filter(({ extnID }) => extnID === NONCE),
    }),
  });
  await response.sign(await signer.keyFor(), hashName(undefined), engine);
  const responseBytes = new pkijs.ResponseBytes({
    responseType: pkijs.id_PKIX_OCSP_Basic,
    response: new asn1js.OctetString({ valueHex: response.toSchema().toBER() }),
  });
  return toReply(SUCCESSFUL, responseBytes);
}

/** Times of these structures have no fractions (RFC 5280, section 4.1.2.5.2). */
function wholeSeconds(time: number): number {
  return Math.floor(time / 1000) * 1000;
}

const SUCCESSFUL = 0;
/**
 * RFC 6960 uses this status also where a responder can't speak for a certificate, which is the
 * case in answerOcsp. Such an answer has neither response bytes nor a signature.
 */
const UNAUTHORIZED = 6;

function toReply(status: number, responseBytes?: pkijs.ResponseBytes): Reply {
  const responseStatus = new asn1js.Enumerated({ value: status });
  const answer = new pkijs.OCSPResponse({ responseStatus, ...(responseBytes && { responseBytes }) });
  return Reply.file('application/ocsp-response', Buffer.from(answer.toSchema().toBER()));
}

function readRequest(der: Buffer<ArrayBuffer>): pkijs.OCSPRequest {
  try {
    return pkijs.OCSPRequest.fromBER(der);
  } catch {
    throw new Refusal(400, "The OCSP request can't be read");
  }
}

/** Only authorities that have a key are asked: another one can't have issued anything. */
async function findIssuer(world: World, id: pkijs.CertID): Promise<Authority | undefined> {
  const { name } = engine.getAlgorithmByOID(id.hashAlgorithm.algorithmId) as Algorithm;
  // The client chooses the hash, and its Web Crypto name loses the hyphen for Node: "SHA-1"
  // becomes "SHA1". The name hash covers the subject's whole DER, the key hash just the key's bits
  // without tag and length; both must match.
  const isHash = (hash: asn1js.OctetString, bytes: Uint8Array) =>
    createHash(name.replace('-', '')).update(bytes).digest().equals(hash.valueBlock.valueHexView);
  for (const each of Object.keys(world.state.authorities).filter(isAuthorityId)) {
    const authority = await world.authorities.get(each);
    const { subject, subjectPublicKeyInfo } = authority.certificate;
    const isIssuer =
      isHash(id.issuerNameHash, new Uint8Array(subject.toSchema().toBER())) &&
      isHash(id.issuerKeyHash, subjectPublicKeyInfo.subjectPublicKey.valueBlock.valueHexView);
    if (isIssuer) return authority;
  }
  return undefined;
}

/** CertStatus of RFC 6960, section 4.2.1: "good" is whatever nobody has revoked. */
function statusOf({ state }: World, issuer: AuthorityId, { serialNumber }: pkijs.CertID): asn1js.BaseBlock {
  // Buffer writes hex in lower case and keeps leading zeros, so a recorded serial number must have
  // that same form to be found.
  const wanted = Buffer.from(serialNumber.valueBlock.valueHexView).toString('hex');
  const revocation = state.certificates.find(
    ({ record, authority }) => authority === issuer && record.serialNumber === wanted,
  )?.revocation;
  // Tag class 3 is context-specific. Tag 0 without content says "good"; tag 1, below, says
  // "revoked" and holds the time and, if there is one, the reason inside a tag 0 of its own.
  if (!revocation) return new asn1js.Primitive({ idBlock: { tagClass: 3, tagNumber: 0 } });
  const tagged = (tagNumber: number, ...value: asn1js.BaseBlock[]) =>
    new asn1js.Constructed({ idBlock: { tagClass: 3, tagNumber }, value });
  const { at, reason } = revocation;
  const time = new asn1js.GeneralizedTime({ valueDate: new Date(wholeSeconds(Date.parse(at))) });
  return tagged(
    1,
    time,
    ...(reason === undefined ? [] : [tagged(0, new asn1js.Enumerated({ value: reason }))]),
  );
}
