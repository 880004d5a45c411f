/*
 * Checks a certificate request against its profile and person, stores it as an enrollment, and
 * later turns that enrollment into a certificate. An enrollment starts as pending or ready, and
 * only a ready one can be issued. Issuing either makes a new certificate or, where the profile
 * allows recovery, hands out an earlier one together with its key. Renewals share the checks of
 * the key and the terms, the storing and the lookup, but not the check of the subject.
 */
import type * as pkijs from 'pkijs';
import { AsymmetricKeyAlgorithms } from '../../../common/algorithm-oids';
import { CertStatus, EnrollStatus, ProfileStatus } from '../../../common/enums';
import { UserInfo } from '../../../common/user-info';
import type { EnrollAnswer, IssuedCertificate } from '../../../common/web-service';
import { parsePemRequest } from '../authority/certificate-request';
import { type Call, type Members, Refusal } from '../http/call';
import type { Enrollment, IssuedRecord, Person, Profile } from '../state';
import type { World } from '../world';
import { certificatesOf, find, findProfile } from './find';
import { deliver, issueFor } from './issuing';
import type { Caller } from './routes';

/** Takes requests for new certificates, and issues those that need no approval or have it. */

export function enroll(world: World, call: Call, { person }: Caller): EnrollAnswer {
  const body = call.json();
  const profile = findProfile(world, person, body.text('profileId'));
  const request = parsePemRequest(body.text('csr'));
  checkRequest(profile, request, body);
  // The address is read but not kept: the enrollment has no place for it.
  if (profile.policy.requireRequestorEmail) body.text('requestorEmail');
  checkSubject(profile, request, person);
  return addEnrollment(world, person, profile, request);
}

export async function issue(world: World, call: Call, { person }: Caller): Promise<IssuedCertificate> {
  const enrollment = findReady(world, person, call.json().text('enrollmentId'));
  // Renewals have their own call, which first asks for a signature by the old key.
  if (enrollment.renews) throw new Refusal(409, 'This enrollment is a renewal');
  const earlier = findRecoverable(world, person, enrollment);
  // No earlier certificate with a kept key: issueFor makes a new one and marks the enrollment
  // itself.
  if (!earlier) return deliver(world, await issueFor(world, enrollment));
  // One key for all computers of a person: a second one couldn't read what came for the first.
  enrollment.status = EnrollStatus.ISSUED;
  // The old record moves to the new enrollment, so that a search by this enrollment's id finds it.
  // The enrollment it came from no longer leads to it.
  earlier.record.enrollmentId = enrollment.id;
  world.save();
  return { ...(await deliver(world, earlier)), recoverCertExtId: earlier.record.id };
}

function findRecoverable(
  world: World,
  person: Person,
  { certProfileId }: Enrollment,
): IssuedRecord | undefined {
  // Searches all profiles, not just those the person may see now, since the enrollment already
  // exists.
  const profile = find('certificate profile', world.state.profiles, certProfileId);
  // The first stored certificate that fits is taken. The end date is compared here because a
  // certificate past it still has the stored status VALID; expiry is worked out only when records
  // are described.
  return profile.policy.hkwRecover?.enable
    ? certificatesOf(world, person).find(
        ({ record, escrowedKey }) =>
          escrowedKey &&
          record.certProfileId === certProfileId &&
          record.status === CertStatus.VALID &&
          !record.isRenewed &&
          new Date(record.notAfter) > new Date(),
      )
    : undefined;
}

export function findReady({ state }: World, person: Person, id: string): Enrollment {
  // Filtering by owner comes first, so another person's enrollment gives a 404 and its status
  // isn't told.
  const own = state.enrollments.filter(({ userId }) => userId === person.id);
  const enrollment = find('enrollment', own, id);
  // Refuses both an enrollment that still waits for approval and one that has been issued.
  if (enrollment.status !== EnrollStatus.READY)
    throw new Refusal(409, `Enrollment ${id} is ${enrollment.status}`);
  return enrollment;
}

export function addEnrollment(
  world: World,
  person: Person,
  profile: Profile,
  request: pkijs.CertificationRequest,
  renews?: string,
): EnrollAnswer {
  const { enrollments } = world.state;
  // The id follows from the count: the first is 100001, and with two stored the next is 100003.
  // Removing entries would make ids repeat. The request is kept as base64 of its DER without PEM
  // lines, which is the form issueFor decodes.
  const enrollment: Enrollment = {
    // All of one length, so that the latest is the greatest as a text too.
    id: String(100_001 + enrollments.length),
    certProfileId: profile.id,
    status: profile.policy.manualApproval ? EnrollStatus.PENDING : EnrollStatus.READY,
    userId: person.id,
    csr: Buffer.from(request.toSchema().toBER()).toString('base64'),
    renews,
  };
  enrollments.push(enrollment);
  world.save();
  const { id, status } = enrollment;
  return { id, status, systemType: profile.systemType };
}

/** What holds for new certificates and renewals. */
export function checkRequest(profile: Profile, request: pkijs.CertificationRequest, body: Members): void {
  // Comes before the checks of the request itself, so an inactive profile answers 409 whatever was
  // sent.
  if (profile.status !== ProfileStatus.ACTIVE) throw new Refusal(409, `${profile.name} is ${profile.status}`);
  if (body.optionalFlag('tncAccepted') !== true && profile.policy.requireAdobeTnc) {
    throw new Refusal(400, 'The terms and conditions must be accepted');
  }
  // The key of such a request is thrown away: the service makes the one that counts.
  if (!profile.policy.keyEscrowed) checkKey(profile, request.subjectPublicKeyInfo);
}

function checkKey({ name, x509 }: Profile, key: pkijs.PublicKeyInfo): void {
  // For an elliptic curve the curve's own OID is compared, for other algorithms that of the
  // algorithm.
  const wanted = x509.subjectPublicKeyInfo;
  const { algorithmId, algorithmParams } = key.algorithm;
  // Profiles name elliptic curves where others name the algorithm.
  const given =
    algorithmId === AsymmetricKeyAlgorithms.ECC.oid ? algorithmParams.valueBlock.toString() : algorithmId;
  // Only keys with a modulus have their size checked here. For the others bits stays undefined,
  // and the OID alone decides.
  const bits = key.parsedKey && 'modulus' in key.parsedKey ? modulusBits(key.parsedKey.modulus) : undefined;
  // With a profile that wants 3072 bits, an RSA key of 2048 has the right OID but is refused for
  // its size.
  if (given !== wanted?.algorithm.oid || (bits && bits !== wanted?.keySize)) {
    throw new Refusal(400, `${name} wants a key of ${wanted?.algorithm.name}, ${wanted?.keySize} bits`);
  }
}

function modulusBits({ valueBlock }: { valueBlock: { valueHexView: Uint8Array } }): number {
  // Going through a number drops leading zeros, such as the zero byte that DER puts before a high
  // first bit: the bytes 00 c1 become 11000001, which is 8 bits and not 16.
  return BigInt(`0x${Buffer.from(valueBlock.valueHexView).toString('hex')}`).toString(2).length;
}

/** The computer must have filled in what the profile leaves to it, and nobody else's data. */
function checkSubject({ x509 }: Profile, { subject }: pkijs.CertificationRequest, person: Person): void {
  // Attributes that the service fills itself, from GENERATED or FROM_OIDC, aren't demanded here
  // unless the profile gives them a value; withServiceAttributes adds them when the certificate is
  // issued.
  for (const { oid, name, source, sourceField = '', value, mandatory } of x509.subject) {
    const given = subject.typesAndValues
      .filter(({ type }) => type === oid)
      .map((attribute) => attribute.value.valueBlock.value);
    const known = source === 'USER_INFO' ? UserInfo.cast(person).getValue(sourceField) : value;
    // One value and a list are treated alike, and nothing known means nothing to compare. With 'a'
    // and 'b' known and only 'a' given, 'b' is missing and the request is refused.
    const isMissing = [known ?? []].flat().some((each) => !given.includes(each));
    if (isMissing) throw new Refusal(400, `${name} must be ${known}`);
    if (source === 'USER_INPUT' && mandatory && given.length === 0) {
      throw new Refusal(400, `The request has no ${name}`);
    }
  }
}
