/*
 * Builds X.509 certificates from a short description and hands them back as pkijs objects. `issue`
 * makes a P-256 key, fills an unsigned certificate, sets the public key and signs with the
 * issuer's key or its own. `issuePostQuantum` takes a similar path but signs the encoded body
 * itself, because its keys come from noble and not from the engine. Both encode the result and
 * read it again. The `Identity` that `issue` returns can be the `issuer` of a later request, which
 * is how chains grow.
 */
import { webcrypto } from 'node:crypto';
import { ml_dsa44, ml_dsa65, ml_dsa87 } from '@noble/post-quantum/ml-dsa.js';
import { slh_dsa_sha2_128f, slh_dsa_shake_192f } from '@noble/post-quantum/slh-dsa.js';
import * as asn1js from 'asn1js';
import * as pkijs from 'pkijs';
import { RFC4519Style } from '../../common/name-attributes';
import { PQCAlgorithms } from '../../common/pqc-algorithms';

/** Makes certificates for tests: any name, any dates, any extension, damaged ones included. */

export const engine = new pkijs.CryptoEngine({ name: 'node', crypto: webcrypto as Crypto });

const DAY_MS = 24 * 60 * 60 * 1000;

export interface CertificateRequest {
  /** Pairs of an attribute's short name, or its OID, and a value. */
  subject: [string, string][];
  /** Absent: the certificate signs itself. */
  issuer?: Identity;
  /**
   * 1 when absent, so two certificates of one issuer need explicit values if something must tell
   * them apart by issuer and serial number.
   */
  serial?: number;
  /**
   * Yesterday when absent; together with the default end, tomorrow, that gives two days around the
   * present.
   */
  notBefore?: Date;
  notAfter?: Date;
  isCA?: boolean;
  /** OIDs of the extended key usage. */
  purposes?: string[];
  /**
   * These go in before the ones that `isCA` and `purposes` add. Nothing removes duplicates: an OID
   * given both ways appears twice.
   */
  extensions?: pkijs.Extension[];
}

export interface Identity {
  certificate: pkijs.Certificate;
  keys: CryptoKeyPair;
}

/** A certificate with a new P-256 key. */
export async function issue(request: CertificateRequest): Promise<Identity> {
  const { keys, publicKey } = await createEcKey();
  const certificate = unsignedCertificate(request);
  // Has to come before signing, because the signature covers the public key.
  certificate.subjectPublicKeyInfo = publicKey;
  await certificate.sign((request.issuer?.keys ?? keys).privateKey, 'SHA-256', engine);
  // Read back, so that every field stands as it does in a certificate from outside.
  return { certificate: pkijs.Certificate.fromBER(certificate.toSchema(true).toBER()), keys };
}

export async function createEcKey(): Promise<{ keys: CryptoKeyPair; publicKey: pkijs.PublicKeyInfo }> {
  const algorithm = { name: 'ECDSA', namedCurve: 'P-256' };
  const keys = (await webcrypto.subtle.generateKey(algorithm, true, ['sign', 'verify'])) as CryptoKeyPair;
  const publicKey = new pkijs.PublicKeyInfo();
  await publicKey.importKey(keys.publicKey, engine);
  return { keys, publicKey };
}

export function unsignedCertificate(request: CertificateRequest): pkijs.Certificate {
  // Version 2 is how X.509 writes v3, the version that allows extensions. The list of extensions
  // is copied, so that the pushes below leave the caller's array alone.
  const certificate = new pkijs.Certificate({
    version: 2,
    serialNumber: new asn1js.Integer({ value: request.serial ?? 1 }),
    subject: toName(request.subject),
    issuer: request.issuer?.certificate.subject ?? toName(request.subject),
    notBefore: new pkijs.Time({ value: request.notBefore ?? new Date(Date.now() - DAY_MS) }),
    notAfter: new pkijs.Time({ value: request.notAfter ?? new Date(Date.now() + DAY_MS) }),
    extensions: [...(request.extensions ?? [])],
  });
  const add = (extnID: string, critical: boolean, value: asn1js.BaseBlock) =>
    certificate.extensions!.push(new pkijs.Extension({ extnID, critical, extnValue: value.toBER() }));
  if (request.isCA) add('2.5.29.19', true, new pkijs.BasicConstraints({ cA: true }).toSchema());
  if (request.purposes) {
    add('2.5.29.37', true, new pkijs.ExtKeyUsage({ keyPurposes: request.purposes }).toSchema());
  }
  return certificate;
}

export function toName(attributes: [string, string][]): pkijs.RelativeDistinguishedNames {
  return nameOf(
    attributes.map(([name, value]) => {
      const type = name in RFC4519Style ? RFC4519Style[name as keyof typeof RFC4519Style].oid : name;
      return new pkijs.AttributeTypeAndValue({ type, value: new asn1js.Utf8String({ value }) });
    }),
  );
}

/** Each attribute is a part of its own: the toolkit would write them all as one. */
export function nameOf(attributes: pkijs.AttributeTypeAndValue[]): pkijs.RelativeDistinguishedNames {
  // Two attributes give a sequence of two sets with one attribute in each. Parsing the encoded
  // sequence makes pkijs keep its bytes, which it later writes out unchanged.
  const value = attributes.map((attribute) => new asn1js.Set({ value: [attribute.toSchema()] }));
  return new pkijs.RelativeDistinguishedNames({
    schema: asn1js.fromBER(new asn1js.Sequence({ value }).toBER()).result,
  });
}

const POST_QUANTUM = {
  'ML-DSA-44': [PQCAlgorithms.MLDSA_44.oid, ml_dsa44],
  'ML-DSA-65': [PQCAlgorithms.MLDSA_65.oid, ml_dsa65],
  'ML-DSA-87': [PQCAlgorithms.MLDSA_87.oid, ml_dsa87],
  'SLH-DSA-SHA2-128f': [PQCAlgorithms.SLHDSA_SHA2_128f.oid, slh_dsa_sha2_128f],
  'SLH-DSA-SHAKE-192f': [PQCAlgorithms.SLHDSA_SHAKE_192f.oid, slh_dsa_shake_192f],
} as const;

/** A self-signed post-quantum certificate; `publicKey` puts other bytes in place of the true key. */
export function issuePostQuantum(
  parameterSet: keyof typeof POST_QUANTUM,
  request: CertificateRequest,
  publicKey?: Uint8Array,
): pkijs.Certificate {
  const [oid, scheme] = POST_QUANTUM[parameterSet];
  // The new key signs even if the request names an issuer, which then supplies just the issuer's
  // name.
  const keys = scheme.keygen();
  const algorithm = new pkijs.AlgorithmIdentifier({ algorithmId: oid });
  const certificate = unsignedCertificate(request);
  // The inner `signature` is part of the signed body, so it must be set before `encodeTBS`; X.509
  // wants it equal to the outer `signatureAlgorithm`.
  certificate.signature = algorithm;
  certificate.signatureAlgorithm = algorithm;
  certificate.subjectPublicKeyInfo = new pkijs.PublicKeyInfo({
    algorithm,
    subjectPublicKey: new asn1js.BitString({ valueHex: publicKey ?? keys.publicKey }),
  });
  // Bytes given as `publicKey` are signed like the rest, but with the generated secret key, so the
  // signature doesn't verify under them.
  const signed = new Uint8Array(certificate.encodeTBS().toBER());
  certificate.signatureValue = new asn1js.BitString({ valueHex: scheme.sign(signed, keys.secretKey) });
  return pkijs.Certificate.fromBER(certificate.toSchema(true).toBER());
}

export function toDer(certificate: pkijs.Certificate): Uint8Array<ArrayBuffer> {
  // Without the `true` flag pkijs writes the body from the bytes it stored on reading or signing,
  // so later changes to the body's fields don't show up here.
  return new Uint8Array(certificate.toSchema().toBER());
}
