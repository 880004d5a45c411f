/*
 * Writes a certificate to the token as a PKCS#11 object, along with an object for its public key.
 * An import first searches for that public key, because the certificate has to take over the
 * CKA_ID of a key that is there already; only then is the certificate created. When a key is being
 * replaced, the search is left out and both objects are created under the given id. One
 * description of the public key serves both the search and the creation, so the two stay in step.
 */
import { ObjectIdentifier } from 'asn1js';
import { v4 as uuidv4 } from 'uuid';
import { CKC, CKR, ObjectClass } from '../../../platform/cryptoki/constants';
import { Pkcs11Error } from '../../../platform/cryptoki/error';
import type { Session } from '../../../platform/cryptoki/session';
import type { AttributeTemplate } from '../../../platform/cryptoki/template';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { t } from '../../locales';
import { fromHex, toDer } from '../../pkcs11/keys/der';
import { ECCurve } from '../../pkcs11/keys/ec-curve';
import { ECPublicKey } from '../../pkcs11/keys/ec-keys';
import { MLDSAPublicKey } from '../../pkcs11/keys/ml-dsa-keys';
import { RSAPublicKey } from '../../pkcs11/keys/rsa-keys';
import { SLHDSAPublicKey } from '../../pkcs11/keys/slh-dsa-keys';
import type { Certificate } from '../../pki/certificate';
import { decodeCertificate } from '../../pki/decode-certificate';
import { X509 } from '../../pki/x509';
import type { BaseToken } from '../base-token';
import { KEY_TYPES } from './unwrap-private-key';
import { isMadeByYubico } from './yubikey-slots';

const log = Logger.getLogger('BaseToken');

/** Creates the certificate object and, unless it is there, the one of its public key. */
export async function importX509Cert(
  token: BaseToken,
  session: Session,
  objectId: Uint8Array,
  datab64: string,
): Promise<boolean> {
  if (!datab64) {
    log.error('importX509Cert():The given datab64 is empty');
    return false;
  }
  // Further certificates in the data are ignored; importCert hands them over one by one.
  const { certs } = await X509.parse(datab64);
  const [certificate] = certs;
  if (!certificate) return false;
  // Shared by the labels of both objects, which shows that they came from the same import.
  const uuid = uuidv4();
  // A YubiKey keeps the public key with its pair.
  const id = isMadeByYubico(token.slotInfo)
    ? objectId
    : providePublicKey(session, certificate, objectId, uuid);
  return id !== undefined && createCertificate(session, certificate, id, uuid);
}

/** The CKA_ID for the certificate, so that it is found together with its key. */
function providePublicKey(
  session: Session,
  certificate: Certificate,
  objectId: Uint8Array,
  uuid: string,
): Uint8Array | undefined {
  const keyType = KEY_TYPES[certificate.keyType];
  if (keyType === undefined) {
    log.error('importX509Cert():PublicKey type not supported');
    return undefined;
  }
  const { search } = describePublicKey(certificate);
  const wanted = { class: ObjectClass.PUBLIC_KEY, keyType, ...search, token: true };
  const found = [...session.find(wanted)];
  const { publicKey } = certificate;
  // The first search used the wrapped point. For P-256 the bare point has 65 bytes, and 67 with
  // the header 04 41 in front, so a token that stores it bare can't match until this second
  // search.
  if (found.length === 0 && publicKey instanceof ECPublicKey) {
    // Some tokens leave out the OCTET STRING around a point.
    found.push(...session.find({ ...wanted, pointEC: fromHex(publicKey.value()) }));
  }
  const [match, ...others] = found;
  // With several matches there is no telling whose id is right. The certificate is still created,
  // under the id passed in, but no further public key is added.
  if (others.length > 0) {
    log.warn('importX509Cert():Found Multiple Objects but Expected 1: Skip Import');
    return objectId;
  }
  // The id of the existing key replaces the one passed in; under a new id the certificate would
  // not be found together with that key.
  if (match) return match.getAttribute('id');
  createPublicKey(session, certificate, objectId, uuid);
  return objectId;
}

/** For a key that takes the place of another one: what the token holds of it already is about to go. */
export function createWithPublicKey(session: Session, certificate: Certificate, objectId: Uint8Array): void {
  const uuid = uuidv4();
  // A search would find the object that is about to be removed, and the certificate would end up
  // without its public key.
  createPublicKey(session, certificate, objectId, uuid);
  if (!createCertificate(session, certificate, objectId, uuid))
    throw new Error(t('error.import-cert-failed'));
}

function createPublicKey(session: Session, certificate: Certificate, id: Uint8Array, uuid: string): void {
  const { keyType } = certificate;
  const kind = { class: ObjectClass.PUBLIC_KEY, keyType: KEY_TYPES[keyType]! };
  const { create } = describePublicKey(certificate);
  session.create({ ...kind, id, label: `${keyType}-PUBLIC-${uuid}`, ...create });
}

/** How the token finds the key, and how it gets it. */
function describePublicKey({ publicKey, subjectPublicKeyInfo }: Certificate): {
  search: AttributeTemplate;
  create: AttributeTemplate;
} {
  // The post-quantum keys get these usages alone, as they are made for signatures. RSA and EC keys
  // may also encrypt and wrap.
  const usages = { token: true, verify: true };
  const cipherUsages = { ...usages, encrypt: true, wrap: true };
  if (publicKey instanceof RSAPublicKey) {
    const search = {
      modulus: fromHex(publicKey.modulus),
      publicExponent: fromHex(publicKey.publicExponent),
    };
    return { search, create: { ...search, ...cipherUsages } };
  }
  if (publicKey instanceof ECPublicKey) {
    const { oid } = ECCurve.create(publicKey.crv);
    if (!oid) throw new Error(`Unsupported curve: ${publicKey.crv}`);
    const paramsEC = toDer(new ObjectIdentifier({ value: oid }));
    const search = { pointEC: fromHex(publicKey.octedValue()), paramsEC };
    return { search, create: { ...search, ...cipherUsages } };
  }
  // The search compares the whole SubjectPublicKeyInfo, which names the algorithm along with the
  // key. The creation passes the raw key instead, so it has to state the parameter set separately.
  if (publicKey instanceof MLDSAPublicKey || publicKey instanceof SLHDSAPublicKey) {
    const value = fromHex(publicKey.publicKeyDataHex);
    return {
      search: { publicKeyInfo: Misc.base64ToUint8Array(subjectPublicKeyInfo) },
      create: { value, parameterSet: publicKey.variant.getParameterSet(), ...usages },
    };
  }
  throw new Error(t('error.public-key-not-found'));
}

function createCertificate(
  session: Session,
  certificate: Certificate,
  id: Uint8Array,
  uuid: string,
): boolean {
  const value = Misc.base64ToUint8Array(certificate.pem);
  const { subject, serialNumber } = decodeCertificate(value);
  const template: AttributeTemplate = {
    class: ObjectClass.CERTIFICATE,
    certType: CKC.X_509,
    private: false,
    token: true,
    id,
    label: `CERTIFICATE-${uuid}`,
    serial: new Uint8Array(serialNumber.valueBlock.valueHexView),
    subject: toDer(subject.toSchema()),
    value,
  };
  try {
    const object = session.create(template);
    log.info(`importX509Cert():object = ${object.handle.toString('hex')}`);
    return true;
  } catch (error) {
    // Both id and value must match: an equal certificate under another id would not prove that
    // this call created anything.
    log.error(`importX509Cert():Failed to import certificate:${Misc.getErrMsg(error)}`);
    // The card may have done the work all the same.
    if (session.find({ class: ObjectClass.CERTIFICATE, token: true, id, value }).length > 0) return true;
    // The user can do something about it, and reads what.
    if (error instanceof Pkcs11Error && error.code === CKR.USER_TYPE_INVALID) throw error;
    return false;
  }
}
