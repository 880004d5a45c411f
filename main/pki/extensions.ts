import * as asn1js from 'asn1js';
import * as pkijs from 'pkijs';
import type { ExtensionRecord } from '../../common/certificate';
import { Misc } from '../core/misc';
import * as oids from './extension-oids';
import type { GeneralName } from './general-name';
import {
  type DistributionPoint,
  readAccess,
  readAuthorityKey,
  readDistributionPoints,
  readNameConstraints,
  readNames,
  type Subtree,
  toNumber,
} from './name-lists';

/**
 * Every extension of a certificate as one plain object. Decoded values stand as plain JSON too: general names
 * with their text, octet strings and long integers in hex.
 */

export class BaseExtension implements ExtensionRecord {
  hexValue = '';
  name = '';
  oid = '';
  critical = false;
  value = '';

  set(extension: pkijs.Extension): void {
    this.oid = extension.extnID;
    this.name = extension.extnID;
    this.critical = extension.critical;
    this.value = Misc.arrayBufferToString(extension.toSchema().toBER());
    this.hexValue = Misc.arrayBufferToString(contentOf(extension));
  }
}

/** The DER of the extension's value. */
function contentOf(extension: pkijs.Extension): ArrayBuffer {
  return extension.extnValue.getValue();
}

/** A class whose objects bear this name in place of their OID. */
function named(name: string) {
  return class extends BaseExtension {
    override set(extension: pkijs.Extension): void {
      super.set(extension);
      this.name = name;
    }
  };
}

export const SubjectDirectoryAttributes = named('SubjectDirectoryAttributes');
export const HoldInstruction = named('HoldInstruction');
export const InvalidityDate = named('InvalidityDate');
export const FreshestCRL = named('FreshestCRL');
export const InhibitAnyPolicy = named('InhibitAnyPolicy');
export const TargetInformation = named('TargetInformation');
export const NoRevAvail = named('NoRevAvail');
export const ExpiredCertsOnCRL = named('ExpiredCertsOnCRL');
export const SubjectAltPublicKeyInfo = named('SubjectAltPublicKeyInfo');
export const AltSignatureAlgorithm = named('AltSignatureAlgorithm');
export const AltSignatureValue = named('AltSignatureValue');
export const BiometricInfo = named('BiometricInfo');
export const QCStatements = named('QCStatements');
export const AuditIdentity = named('AuditIdentity');
export const SubjectInfoAccess = named('SubjectInfoAccess');
export const LogoType = named('LogoType');

export class SubjectKeyIdentifier extends named('SubjectKeyIdentifier') {
  /** DER of the key identifier's OCTET STRING. */
  keyIdentifier?: string;

  override set(extension: pkijs.Extension): void {
    super.set(extension);
    this.keyIdentifier = this.hexValue;
  }
}

/** In the order of RFC 5280; the first eight are the bits of the first byte, highest first. */
export const KEY_USAGES = [
  'digitalSignature',
  'nonRepudiation',
  'keyEncipherment',
  'dataEncipherment',
  'keyAgreement',
  'keyCertSign',
  'cRLSign',
  'encipherOnly',
  'decipherOnly',
] as const;

export class KeyUsage extends named('KeyUsage') {
  digitalSignature = false;
  nonRepudiation = false;
  keyEncipherment = false;
  dataEncipherment = false;
  keyAgreement = false;
  keyCertSign = false;
  cRLSign = false;
  encipherOnly = false;
  decipherOnly = false;
  bitString = '';

  override set(extension: pkijs.Extension): void {
    super.set(extension);
    const { result } = asn1js.fromBER(contentOf(extension));
    if (!(result instanceof asn1js.BitString)) return;
    const [first = 0, second = 0] = result.valueBlock.valueHexView;
    const bits = (second << 8) | first;
    KEY_USAGES.forEach((usage, index) => {
      this[usage] = (bits & (index < 8 ? 0x80 >> index : 0x8000)) !== 0;
    });
    this.bitString = `0x${bits.toString(16)}`;
  }
}

export class PrivateKeyUsagePeriod extends named('PrivateKeyUsagePeriod') {
  notBefore?: Date;
  notAfter?: Date;

  override set(extension: pkijs.Extension): void {
    super.set(extension);
    const { notBefore, notAfter } = pkijs.PrivateKeyUsagePeriod.fromBER(contentOf(extension));
    if (notBefore) this.notBefore = notBefore;
    if (notAfter) this.notAfter = notAfter;
  }
}

export class SubjectAltName extends named('SubjectAltName') {
  names: GeneralName[] = [];

  override set(extension: pkijs.Extension): void {
    super.set(extension);
    this.names = readNames(contentOf(extension), 'AltName');
  }
}

export class IssuerAlternativeName extends named('IssuerAlternativeName') {
  names: GeneralName[] = [];

  override set(extension: pkijs.Extension): void {
    super.set(extension);
    this.names = readNames(contentOf(extension), 'AltName');
  }
}

export class CertificateIssuer extends named('CertificateIssuer') {
  names: GeneralName[] = [];

  override set(extension: pkijs.Extension): void {
    super.set(extension);
    this.names = readNames(contentOf(extension), 'GeneralNames');
  }
}

export class BasicConstraints extends named('BasicConstraints') {
  ca = false;
  pathLenConstraint = 0;

  override set(extension: pkijs.Extension): void {
    super.set(extension);
    const { cA, pathLenConstraint } = pkijs.BasicConstraints.fromBER(contentOf(extension));
    this.ca = cA;
    this.pathLenConstraint = toNumber(pathLenConstraint) ?? 0;
  }
}

export class cRLNumber extends named('cRLNumber') {
  cRLNumber = 0;

  override set(extension: pkijs.Extension): void {
    super.set(extension);
    const { result } = asn1js.fromBER(contentOf(extension));
    if (result instanceof asn1js.Integer) this.cRLNumber = toNumber(result) ?? 0;
  }
}

export class NameConstraints extends named('NameConstraints') {
  permittedSubtrees?: Subtree[];
  excludedSubtrees?: Subtree[];

  override set(extension: pkijs.Extension): void {
    super.set(extension);
    Object.assign(this, readNameConstraints(contentOf(extension)));
  }
}

export class CRLDistributionPoints extends named('CRLDistributionPoints') {
  distributionPoints?: DistributionPoint[];

  override set(extension: pkijs.Extension): void {
    super.set(extension);
    this.distributionPoints = readDistributionPoints(contentOf(extension));
  }
}

export interface Policy {
  policyIdentifier: string;
  /** Each qualifier as DER in hex. */
  policyQualifiers?: { policyQualifierId: string; qualifier: string }[];
}

export class CertificatePolicies extends named('CertificatePolicies') {
  certificatePolicies: Policy[] = [];

  override set(extension: pkijs.Extension): void {
    super.set(extension);
    const decoded = pkijs.CertificatePolicies.fromBER(contentOf(extension));
    this.certificatePolicies = decoded.certificatePolicies.map(({ policyIdentifier, policyQualifiers }) => ({
      policyIdentifier,
      policyQualifiers: policyQualifiers?.map(({ policyQualifierId, qualifier }) => ({
        policyQualifierId,
        qualifier: Misc.arrayBufferToString((qualifier as asn1js.BaseBlock).toBER()),
      })),
    }));
  }
}

export class PolicyMappings extends named('PolicyMappings') {
  mappings?: { issuerDomainPolicy: string; subjectDomainPolicy: string }[];

  override set(extension: pkijs.Extension): void {
    super.set(extension);
    this.mappings = pkijs.PolicyMappings.fromBER(contentOf(extension)).mappings.map(
      ({ issuerDomainPolicy, subjectDomainPolicy }) => ({ issuerDomainPolicy, subjectDomainPolicy }),
    );
  }
}

export class AuthorityKeyIdentifier extends named('AuthorityKeyIdentifier') {
  keyIdentifier?: string;
  authorityCertIssuer?: GeneralName[];
  authorityCertSerialNumber?: string;

  override set(extension: pkijs.Extension): void {
    super.set(extension);
    Object.assign(this, readAuthorityKey(contentOf(extension)));
  }
}

export class PolicyConstraints extends named('PolicyConstraints') {
  requireExplicitPolicy?: number;
  inhibitPolicyMapping?: number;

  override set(extension: pkijs.Extension): void {
    super.set(extension);
    const constraints = pkijs.PolicyConstraints.fromBER(contentOf(extension));
    this.requireExplicitPolicy = constraints.requireExplicitPolicy;
    this.inhibitPolicyMapping = constraints.inhibitPolicyMapping;
  }
}

export class ExtendedKeyUsage extends named('ExtendedKeyUsage') {
  keyPurposes: string[] = [];

  static purpose(oid: string): string {
    return oids.KEY_PURPOSE_NAMES.get(oid) ?? oid;
  }

  override set(extension: pkijs.Extension): void {
    super.set(extension);
    this.keyPurposes = pkijs.ExtKeyUsage.fromBER(contentOf(extension)).keyPurposes.map(
      ExtendedKeyUsage.purpose,
    );
  }
}

export class AuthorityInfoAccess extends named('AuthorityInfoAccess') {
  infoAccess?: { accessMethod: string; accessLocation: GeneralName }[];

  override set(extension: pkijs.Extension): void {
    super.set(extension);
    this.infoAccess = readAccess(contentOf(extension));
  }
}

const EXTENSION_CLASSES: ReadonlyMap<string, new () => BaseExtension> = new Map([
  [oids.id_SubjectDirectoryAttributes, SubjectDirectoryAttributes],
  [oids.id_SubjectKeyIdentifier, SubjectKeyIdentifier],
  [oids.id_KeyUsage, KeyUsage],
  [oids.id_PrivateKeyUsagePeriod, PrivateKeyUsagePeriod],
  [oids.id_SubjectAltName, SubjectAltName],
  [oids.id_IssuerAltName, IssuerAlternativeName],
  [oids.id_BasicConstraints, BasicConstraints],
  [oids.id_CRLNumber, cRLNumber],
  [oids.id_HoldInstruction, HoldInstruction],
  [oids.id_InvalidityDate, InvalidityDate],
  [oids.id_CertificateIssuer, CertificateIssuer],
  [oids.id_NameConstraints, NameConstraints],
  [oids.id_CRLDistributionPoints, CRLDistributionPoints],
  [oids.id_CertificatePolicies, CertificatePolicies],
  [oids.id_PolicyMappings, PolicyMappings],
  [oids.id_AuthorityKeyIdentifier, AuthorityKeyIdentifier],
  [oids.id_PolicyConstraints, PolicyConstraints],
  [oids.id_ExtKeyUsage, ExtendedKeyUsage],
  [oids.id_FreshestCRL, FreshestCRL],
  [oids.id_InhibitAnyPolicy, InhibitAnyPolicy],
  [oids.id_TargetInformation, TargetInformation],
  [oids.id_NoRevAvail, NoRevAvail],
  [oids.id_ExpiredCertsOnCRL, ExpiredCertsOnCRL],
  [oids.id_SubjectAltPublicKeyInfo, SubjectAltPublicKeyInfo],
  [oids.id_AltSignatureAlgorithm, AltSignatureAlgorithm],
  [oids.id_AltSignatureValue, AltSignatureValue],
  [oids.id_AuthorityInfoAccess, AuthorityInfoAccess],
  [oids.id_BiometricInfo, BiometricInfo],
  [oids.id_QCStatements, QCStatements],
  [oids.id_AuditIdentity, AuditIdentity],
  [oids.id_SubjectInfoAccess, SubjectInfoAccess],
  [oids.id_LogoType, LogoType],
] as [string, new () => BaseExtension][]);

/** The object of every extension without a class of its own. */
export class Extension extends BaseExtension {
  /** Fails with the toolkit's message when a value isn't the structure that its OID asks for. */
  static create(extension: pkijs.Extension): BaseExtension {
    const Class = EXTENSION_CLASSES.get(extension.extnID) ?? Extension;
    const object = new Class();
    object.set(extension);
    return object;
  }
}
