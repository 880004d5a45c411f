/*
 * Renews in two calls. The first stores an enrollment that points to the old certificate, the
 * second checks a signature by the old key and then issues. Both check that the old certificate
 * can still be renewed, as its state may change in between.
 */
import { CertStatus } from '../../../common/enums';
import { type EnrollAnswer, type IssuedCertificate, RENEWAL_PROOF } from '../../../common/web-service';
import { parsePemRequest } from '../authority/certificate-request';
import { isSignedBy, parseSignatureName } from '../authority/signatures';
import { type Call, Refusal } from '../http/call';
import type { IssuedRecord, Person } from '../state';
import type { World } from '../world';
import { addEnrollment, checkRequest, findReady } from './enrollment';
import { findCertificate, findProfile } from './find';
import { deliver, issueFor, parseCertificate } from './issuing';
import type { Caller } from './routes';

/** Replaces a certificate for whoever proves to hold its key. */

export function enrollForRenewal(world: World, call: Call, { person }: Caller): EnrollAnswer {
  const body = call.json();
  const { record } = findRenewable(world, person, body.text('certId'));
  const profile = findProfile(world, person, record.certProfileId);
  const request = parsePemRequest(body.text('csr'));
  checkRequest(profile, request, body);
  // The last argument makes this a renewal: issueFor uses it to find the old certificate and copy
  // from it.
  return addEnrollment(world, person, profile, request, record.id);
}

export async function renew(
  world: World,
  call: Call,
  { person }: Caller,
): Promise<IssuedCertificate & { id: string }> {
  const body = call.json();
  const enrollment = findReady(world, person, body.text('enrollmentId'));
  // An enrollment for a new certificate names no old one and ends here with a 404. If two
  // enrollments point to the same certificate, the second is refused once the first has been
  // issued.
  const { subjectPublicKeyInfo } = parseCertificate(findRenewable(world, person, enrollment.renews));
  const name = body.optionalText('signatureAlgorithm');
  // The signature is checked against the fixed text, never against what the caller sent; the sent
  // string merely has to equal it.
  const isProven =
    body.text('toBeSignedString') === RENEWAL_PROOF &&
    isSignedBy(
      subjectPublicKeyInfo,
      name === undefined ? undefined : parseSignatureName(name),
      Buffer.from(RENEWAL_PROOF),
      Buffer.from(body.text('signatureBase64'), 'base64'),
    );
  if (!isProven) throw new Refusal(403, "The old certificate's key hasn't signed the proof");
  // Reached only with a proven key, because issuing marks the old certificate as renewed.
  return { id: enrollment.id, ...(await deliver(world, await issueFor(world, enrollment))) };
}

function findRenewable(world: World, person: Person, id: string | undefined): IssuedRecord {
  const issued = findCertificate(world, person, id);
  if (issued.record.status !== CertStatus.VALID || issued.record.isRenewed) {
    throw new Refusal(409, `Certificate ${id} can't be renewed any more`);
  }
  return issued;
}
