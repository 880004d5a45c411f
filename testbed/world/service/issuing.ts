/*
 * Makes certificates from stored enrollments and packs them for delivery. Issuing reads the
 * profile and the stored request, has an authority sign, and saves a record with the certificate
 * as PEM and, for escrowed profiles, the private key. Delivery works from that record alone, so
 * the same certificate can go out again later without being signed anew. Callers check beforehand
 * that the enrollment is ready and belongs to the person.
 */
import { createHash, generateKeyPairSync, randomUUID } from 'node:crypto';
import * as asn1js from 'asn1js';
import * as pkijs from 'pkijs';
import type { SubjectAttribute } from '../../../common/cert-profile';
import { CertStatus, EnrollStatus } from '../../../common/enums';
import { SDNOidNameMap } from '../../../common/name-attributes';
import type { IssuedCertificate } from '../../../common/web-service';
import { toDer } from '../authority/authorities';
import { requestedExtensions } from '../authority/certificate-request';
import { packCertificates, packWithKey, toPem } from '../authority/containers';
import { nameOf } from '../certificates';
import type { Enrollment, IssuedRecord, Profile } from '../state';
import type { World } from '../world';
import { find } from './find';

/** Issues the certificate of an enrollment. A renewal keeps what the old certificate says. */
export async function issueFor(world: World, enrollment: Enrollment): Promise<IssuedRecord> {
  const { state } = world;
  const profile = find('certificate profile', state.profiles, enrollment.certProfileId);
  const request = pkijs.CertificationRequest.fromBER(Buffer.from(enrollment.csr, 'base64'));
  // An enrollment that renews nothing has no id here and so finds no old certificate.
  const old = state.certificates.find(({ record }) => record.id === enrollment.renews);
  const model = old && parseCertificate(old);

  // For an escrowed profile the service makes the key pair, and the key in the request is ignored.
  const escrowed = profile.policy.keyEscrowed ? createKey(profile) : undefined;
  // A renewal copies subject and extensions from the old certificate, so neither the new request
  // nor changed personal data alters them. The key and the validity are new in both cases, with
  // 365 days when the profile names none.
  const { id: authority, certificate } = await world.authorities.issue(profile.x509.signature?.name ?? '', {
    subject: model?.subject ?? withServiceAttributes(world, enrollment, request.subject, profile),
    publicKey: escrowed?.publicKey ?? request.subjectPublicKeyInfo,
    days: profile.x509.validity?.days ?? 365,
    extensions: model?.extensions ?? requestedExtensions(request),
  });

  // The thumbprint and the stored PEM come from the same bytes, so the one can be computed again
  // from the other.
  const der = toDer(certificate);
  const issued: IssuedRecord = {
    authority,
    escrowedKey: escrowed?.pkcs8.toString('base64'),
    record: {
      id: randomUUID(),
      certProfileId: profile.id,
      enrollmentId: enrollment.id,
      thumbprintSha256: createHash('sha256').update(der).digest('hex'),
      serialNumber: Buffer.from(certificate.serialNumber.valueBlock.valueHexView).toString('hex'),
      status: CertStatus.VALID,
      isRenewed: false,
      needResume: false,
      notBefore: certificate.notBefore.value.toISOString(),
      notAfter: certificate.notAfter.value.toISOString(),
      subjectMap: toSubjectMap(certificate.subject),
      cert: toPem('CERTIFICATE', der),
      systemType: profile.systemType,
      userId: enrollment.userId,
    },
  };
  state.certificates.push(issued);
  // Marked only after the signing has succeeded: a failure there leaves the old certificate
  // renewable. Once marked, it can be neither renewed again nor picked for recovery by a new
  // enrollment.
  if (old) old.record.isRenewed = true;
  enrollment.status = EnrollStatus.ISSUED;
  // Saved once, after the new record, the old one and the enrollment have all changed, so that
  // they are stored together.
  world.save();
  return issued;
}

/** The form in which a certificate goes out: with its key when the service holds one. */
export async function deliver(world: World, issued: IssuedRecord): Promise<IssuedCertificate> {
  const { record, authority: id, escrowedKey } = issued;
  const certificate = parseCertificate(issued);
  // The stored key decides, not the profile: a later change of the profile doesn't alter how this
  // certificate goes out.
  const packed = escrowedKey
    ? await packWithKey(world, { id, certificate }, Buffer.from(escrowedKey, 'base64'))
    : await packCertificates(world, { id, certificate });
  const { thumbprintSha256, serialNumber, systemType } = record;
  return { ...packed, thumbprintSha256, serialNumber, systemType };
}

export function parseCertificate({ record }: IssuedRecord): pkijs.Certificate {
  // Removes the BEGIN and END lines and all white space, which leaves the bare base64.
  return pkijs.Certificate.fromBER(Buffer.from(record.cert.replace(/-----[^-]+-----|\s/g, ''), 'base64'));
}

function createKey({ x509 }: Profile) {
  // The size comes from the profile, or is 2048 bits when it gives none.
  const { privateKey, publicKey } = generateKeyPairSync('rsa', {
    modulusLength: x509.subjectPublicKeyInfo?.keySize ?? 2048,
  });
  // Node's key object and the PKI library's key type don't know each other, so the public key
  // passes between them as DER.
  const spki = publicKey.export({ type: 'spki', format: 'der' });
  return {
    pkcs8: privateKey.export({ type: 'pkcs8', format: 'der' }),
    publicKey: pkijs.PublicKeyInfo.fromBER(new Uint8Array(spki)),
  };
}

/** Adds the attributes that only the service can fill. */
function withServiceAttributes(
  { state }: World,
  { userId }: Enrollment,
  requested: pkijs.RelativeDistinguishedNames,
  { x509 }: Profile,
): pkijs.RelativeDistinguishedNames {
  // The owner of the enrollment is looked up, as no caller is handed down to this point.
  const person = find('user', state.people, userId);
  const fill = ({ source, sourceField = '' }: SubjectAttribute): string | undefined => {
    if (source === 'GENERATED') return randomUUID();
    // The profile names the member of the person to copy. One that isn't a string, such as the
    // list of groups, is left out.
    const value = source === 'FROM_OIDC' ? person[sourceField as keyof typeof person] : undefined;
    return typeof value === 'string' ? value : undefined;
  };
  const added = x509.subject.flatMap((attribute) => {
    // A missing or empty value adds no attribute at all, rather than an empty one.
    const value = fill(attribute);
    return value
      ? [new pkijs.AttributeTypeAndValue({ type: attribute.oid, value: new asn1js.Utf8String({ value }) })]
      : [];
  });
  if (added.length === 0) return requested;
  // Requested attributes keep their order and come first; those of the service follow.
  return nameOf([...requested.typesAndValues, ...added]);
}

function toSubjectMap({ typesAndValues }: pkijs.RelativeDistinguishedNames): Record<string, string[]> {
  const map: Record<string, string[]> = {};
  for (const { type, value } of typesAndValues) {
    const name = SDNOidNameMap.get(type) ?? type;
    // Repeated types gather under one name: 'a' and then 'b' of the same type give a list of both,
    // in that order. A type without a known name is listed under its OID.
    map[name] = [...(map[name] ?? []), value.valueBlock.value];
  }
  return map;
}
