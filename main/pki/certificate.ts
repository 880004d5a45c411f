/*
 * Turns X.509 certificates into flat records of strings, flags and a public key that the rest of
 * the program can keep, compare and send as JSON. Three ways in, for token bytes, an already
 * decoded certificate and a PEM text, all pass through one private step that fills the derived
 * fields. Names are held as JSON text and extensions as a list, and the getters work on these when
 * asked. Validity alone depends on the clock, so it is computed on each request instead of being
 * stored.
 */
import * as asn1js from 'asn1js';
import type * as pkijs from 'pkijs';
import type { CertificateRecord } from '../../common/certificate';
import { CertStatus, KeyTypeStr } from '../../common/enums';
import { getKeyTypeStrFromOid, isPostQuantum } from '../../common/key-family';
import { PQCAlgorithms } from '../../common/pqc-algorithms';
import { Logger } from '../core/logger';
import { Misc } from '../core/misc';
import type { Key } from '../pkcs11/keys/key';
import { createPublicKey } from '../pkcs11/keys/public-key';
import { isCA, isSelfSigned } from './certificate-traits';
import { decodeCertificate, encodeCertificate } from './decode-certificate';
import { id_AuthorityInfoAccess, id_CRLDistributionPoints } from './extension-oids';
import {
  type BaseExtension,
  type ExtendedKeyUsage,
  Extension,
  KEY_USAGES,
  type KeyUsage,
  type SubjectAltName,
} from './extensions';
import { nameToPairs, pairsToLine } from './names';
import { toParsedPublicKey } from './parsed-public-key';
import { splitX509File } from './x509-file';

const logger = Logger.getLogger('Certificate');

/**
 * One X.509 certificate, everything about it derived once from its DER. The token layer adds what only the
 * token knows: matching keys and what they can do.
 */
export class Certificate implements CertificateRecord {
  index = 0;
  id = '';
  guid = '';
  ckaId = '';
  tokenId = '';
  tokenHash = '';
  keyStoreId = '';
  keyStorePath = '';
  keyStoreFriendlyName = '';
  keyStoreType = '';
  /**
   * Both names hold the JSON text from parseRDN, not a readable line; getSubjectStr makes that
   * from it.
   */
  subject = '';
  issuer = '';
  subjectMap: Record<string, string[]> = {};
  issuerMap: Record<string, string[]> = {};
  serial = '';
  notBefore = '';
  notAfter = '';
  signatureAlgorithm = '';
  subjectPublicKeyInfo = '';
  spkiHash = '';
  pem = '';
  privateKey = false;
  mid = '';
  privateKeyId = '';
  publicKeyId = '';
  secretKeyId = '';
  isCA = false;
  isSelfSigned = false;
  keyType = KeyTypeStr.UNKNOWN;
  pqcParamSet?: string = '';
  publicKey?: Key;
  keySizeBits = 0;
  extractable = false;
  extensions: BaseExtension[] = [];
  canSign = false;
  canEncrypt = false;
  canVerify = false;
  canDecrypt = false;
  canDelete = false;
  crl: BaseExtension | Record<string, never> = {};
  ocsp: BaseExtension | Record<string, never> = {};
  thumbprintSha256 = '';
  hasInstruction = false;
  certAttributes?: Record<string, string>;
  profileId?: string;

  /** The record of a certificate on a token, from its DER. */
  static parse(
    index: number,
    id: string,
    tokenId: string,
    tokenHash: string,
    keyStoreId: string,
    keyStorePath: string,
    keyStoreFriendlyName: string,
    keyStoreType: string,
    raw: ArrayBuffer | Uint8Array,
  ): Certificate {
    const certificate = new Certificate();
    Object.assign(certificate, { index, id, tokenId, tokenHash });
    Object.assign(certificate, { keyStoreId, keyStorePath, keyStoreFriendlyName, keyStoreType });
    // An id "x509-1-ab" gives the guid "1-ab", while the next line keeps just "ab", the part
    // behind the last hyphen.
    certificate.guid = id.replaceAll('x509-', '');
    certificate.ckaId = certificate.mid = Certificate.getPKCS11Id(id);
    // Must run before the loop below, which searches the extensions that it sets.
    certificate.fill(decodeCertificate(raw));
    // Replaces the text that fill made from its own encoding with the bytes as they were handed
    // in. The thumbprint stays the one of the encoding in fill.
    certificate.pem = Misc.arrayBufferToBase64(raw);
    // If an extension occurs twice, the last one wins; if it is absent, the field stays an empty
    // object.
    for (const extension of certificate.extensions) {
      if (extension.oid === id_CRLDistributionPoints) certificate.crl = extension;
      if (extension.oid === id_AuthorityInfoAccess) certificate.ocsp = extension;
    }
    return certificate;
  }

  /** The record of a certificate that no token holds. */
  static convert(cert: pkijs.Certificate): Certificate {
    if (!cert) throw new Error('cert is undefined');
    const certificate = new Certificate();
    certificate.fill(cert);
    return certificate;
  }

  /** The record of the one certificate in a PEM text. */
  static parsePEM(pem: string): Certificate {
    try {
      return onlyCertificate(pem);
    } catch (error) {
      // Logged and thrown on: the caller still has to deal with the failure.
      logger.error(`parsePEM(): ${Misc.getErrMsg(error)}`);
      throw error;
    }
  }

  /**
   * Steps depend on earlier ones: spkiHash reads subjectPublicKeyInfo, and keySizeBits needs both
   * keyType and publicKey. Move them together.
   */
  private fill(cert: pkijs.Certificate): void {
    const der = encodeCertificate(cert);
    this.serial = Certificate.parseSerial(cert.serialNumber);
    this.issuer = Certificate.parseRDN(cert.issuer);
    this.subject = Certificate.parseRDN(cert.subject);
    this.signatureAlgorithm = cert.signatureAlgorithm.algorithmId;
    this.subjectPublicKeyInfo = Certificate.parseSPKI(cert);
    this.spkiHash = Misc.calcHash('sha256', this.subjectPublicKeyInfo);
    // UTC text with whole seconds, which the status getter reads back into a Date.
    this.notBefore = cert.notBefore.value.toUTCString();
    this.notAfter = cert.notAfter.value.toUTCString();
    this.pem = Misc.arrayBufferToBase64(der);
    this.isCA = isCA(cert);
    this.isSelfSigned = isSelfSigned(cert);
    this.keyType = Certificate.parseKeyType(cert);
    this.pqcParamSet = Certificate.getPqcParamSet(cert);
    this.publicKey = Certificate.parsePublicKey(cert.subjectPublicKeyInfo);
    this.keySizeBits = keySizeBits(this.keyType, this.publicKey);
    this.thumbprintSha256 = Misc.calcHash('sha256', der);
    // Extension.create is handed over unbound, so it can't rely on "this", and map also passes it
    // the index and the list. A certificate without extensions gets an empty list.
    this.extensions = (cert.extensions ?? []).map(Extension.create);
  }

  /** Base64 of the DER of the public key with its algorithm. */
  static parseSPKI(cert: pkijs.Certificate): string {
    if (!cert.subjectPublicKeyInfo) return '';
    return Misc.arrayBufferToBase64(cert.subjectPublicKeyInfo.toSchema().toBER());
  }

  /** Nothing for a malformed key too: the certificate itself is still worth a record. */
  static parsePublicKey(spki: pkijs.PublicKeyInfo | undefined): Key | undefined {
    if (!spki?.subjectPublicKey) {
      logger.warn('parsePublicKey(): No public key');
      return undefined;
    }
    try {
      const key = createPublicKey(toParsedPublicKey(spki));
      // An algorithm that createPublicKey doesn't know yields no key but no exception either, so
      // it is logged here and apart from malformed keys.
      if (!key) logger.error(`parsePublicKey(): Unknown algorithm OID=${spki.algorithm.algorithmId}`);
      return key;
    } catch (error) {
      logger.error(`parsePublicKey():Failed to parse with error: ${Misc.getErrMsg(error)}`);
      return undefined;
    }
  }

  /**
   * An unknown algorithm is no error: the record is made with KeyTypeStr.UNKNOWN and a warning.
   */
  static parseKeyType(cert: pkijs.Certificate): KeyTypeStr {
    const oid = cert.subjectPublicKeyInfo.algorithm.algorithmId;
    const keyType = getKeyTypeStrFromOid(oid);
    if (keyType === KeyTypeStr.UNKNOWN) logger.warn(`parseKeyType(): Unknown algo=${oid}`);
    return keyType;
  }

  /** Such as "ML-DSA-65" or "SLH-DSA-SHA2-128s"; absent for every key that isn't post-quantum. */
  static getPqcParamSet(cert: pkijs.Certificate): string | undefined {
    const name = PQCAlgorithms.oidNameMap.get(cert.subjectPublicKeyInfo.algorithm.algorithmId);
    // A name "id-slh-dsa-sha2-128s" would lose "id-", become "SLH-DSA-SHA2-128S" and get its last
    // letter back in lower case. One that ends in a digit, such as "ML-DSA-65", passes the last
    // step unchanged. Without a name the whole chain is skipped.
    return name
      ?.replace(/id-/i, '')
      .toUpperCase()
      .replace(/[SF]$/, (letter) => letter.toLowerCase());
  }

  /** JSON text of a list of pairs: short name and the list of its values. */
  static parseRDN(name: pkijs.RelativeDistinguishedNames): string {
    return JSON.stringify(nameToPairs(name));
  }

  /**
   * Hex of the content bytes, since a serial may be far longer than a JavaScript number can hold
   * exactly.
   */
  static parseSerial(integer: asn1js.Integer | undefined): string {
    return integer ? Misc.uint8ArrayToHexString(integer.valueBlock.valueHexView) : '';
  }

  /** The CKA_ID in a token object id. */
  static getPKCS11Id(id: string): string {
    // Without a hyphen lastIndexOf gives -1, so the slice starts at 0 and the whole id is
    // returned.
    return id.slice(id.lastIndexOf('-') + 1);
  }

  /**
   * Takes the shape that a decoded certificate has, so that the status getter can pass its re-read
   * dates in the same way.
   */
  static getStatus({ notBefore, notAfter }: Record<'notBefore' | 'notAfter', { value: Date }>): CertStatus {
    const now = Date.now();
    if (now > notAfter.value.getTime()) return CertStatus.EXPIRED;
    // UNKNOWN covers a certificate that isn't valid yet, and also an unreadable date: its time is
    // NaN, which makes both comparisons false.
    return now > notBefore.value.getTime() ? CertStatus.VALID : CertStatus.UNKNOWN;
  }

  /** At the moment of asking: tokens keep a record for as long as the program runs. */
  get status(): CertStatus {
    const toTime = (text: string) => ({ value: new Date(text) });
    return Certificate.getStatus({ notBefore: toTime(this.notBefore), notAfter: toTime(this.notAfter) });
  }

  /**
   * JSON.stringify calls this. The spread copies own fields only, and status is a getter on the
   * prototype, so it has to be added by hand.
   */
  toJSON(): CertificateRecord {
    return { ...this, status: this.status };
  }

  /** One line such as "CN=Alice, OU=Sales". */
  getSubjectStr(): string {
    const pairs: unknown = JSON.parse(this.subject);
    const isPair = (pair: unknown) => Array.isArray(pair) && Array.isArray(pair[1]);
    // JSON of another shape is shown as it stands rather than failing; so is a name for which
    // pairsToLine gives an empty line.
    if (!Array.isArray(pairs) || !pairs.every(isPair)) return this.subject;
    return pairsToLine(pairs) || this.subject;
  }

  /**
   * Names come in the order of KEY_USAGES. An empty text means that no usage is stated, which
   * maySignCode in the chain check takes as no restriction.
   */
  getKeyUsage(): string {
    const usage = this.extension<KeyUsage>('KeyUsage');
    return usage ? KEY_USAGES.filter((name) => usage[name]).join(',') : '';
  }

  getExtendedKeyUsage(): string {
    return this.extension<ExtendedKeyUsage>('ExtendedKeyUsage')?.keyPurposes.join(',') ?? '';
  }

  /**
   * Only the values are kept; whether one was a DNS name or a mail address can't be told from the
   * result.
   */
  getSubjectAltName(): string {
    const names = this.extension<SubjectAltName>('SubjectAltName')?.names ?? [];
    return names.map(({ value }) => value).join(',');
  }

  getSubjectKeyIdentifier(): string {
    const extension = this.extension('SubjectKeyIdentifier');
    if (!extension) return '';
    // The extension's value is itself a DER octet string, so its header must come off: 04 02 ab cd
    // yields ab cd.
    const { result } = asn1js.fromBER(Buffer.from(extension.hexValue, 'hex'));
    if (!(result instanceof asn1js.OctetString)) throw new Error('Invalid SubjectKeyIdentifier format');
    return Misc.uint8ArrayToHexString(new Uint8Array(result.getValue()));
  }

  /**
   * The cast isn't checked at run time: T and the name must be kept in step by the caller. Of
   * several extensions with one name, the first is returned.
   */
  private extension<T extends BaseExtension>(name: string): T | undefined {
    return this.extensions.find((extension) => extension.name === name) as T | undefined;
  }
}

function onlyCertificate(pem: string): Certificate {
  if (!pem) throw new Error('pem is undefined');
  // A framed text goes to the reader whole: without its first armour a second block would be lost.
  const file = pem.includes('-----BEGIN') ? Buffer.from(pem).toString('base64') : pem;
  // Gets Base64 in both cases: of the whole text if it is framed, otherwise the input itself.
  // Taking the rest as well lets a second certificate be refused instead of ignored.
  const [der, ...others] = orUnreadable(() => splitX509File(file));
  if (!der) throw new Error('No certificate found in pem');
  if (others.length > 0) throw new Error('Multiple certificates found in pem');
  const certificate = orUnreadable(() => Certificate.convert(decodeCertificate(der)));
  // Stricter than convert, which accepts a certificate whose key couldn't be read and leaves
  // publicKey undefined.
  if (!certificate.publicKey) throw new Error('Failed to get public key from PEM');
  return certificate;
}

/**
 * Gives errors of the reader and the decoder one common prefix. The checks in onlyCertificate stay
 * outside it and keep their own wording.
 */
function orUnreadable<T>(read: () => T): T {
  try {
    return read();
  } catch (error) {
    throw new Error(`Failed to parse pem: ${Misc.getErrMsg(error)}`);
  }
}

/** Post-quantum keys report bytes. */
function keySizeBits(keyType: KeyTypeStr, key: Key | undefined): number {
  // No key counts as size 0. For a post-quantum key a reported size of 1952 becomes 15616 bits.
  const size = key?.getKeySize() ?? 0;
  return isPostQuantum(keyType) ? size * 8 : size;
}
