/*
 * Turns the extensions that the toolkit has parsed into objects with plain fields. While the
 * module loads, each call of `extension` builds a class and registers it under its OID;
 * `Extension.create` later picks the class by OID, makes an object with the defaults and calls
 * `set`. That fills the raw fields first and then merges in what the reader of this class decoded.
 * Readers take the bare DER of the value, so they know neither the OID nor the critical flag.
 */
import * as asn1js from 'asn1js';
import * as pkijs from 'pkijs';
import type { ExtensionRecord } from '../../common/certificate';
import { Misc } from '../core/misc';
import * as oids from './extension-oids';
import {
  readAccess,
  readAuthorityKey,
  readDistributionPoints,
  readNameConstraints,
  readNames,
  toNumber,
} from './name-lists';

/**
 * Every extension of a certificate as one plain object. Decoded values stand as plain JSON too: general names
 * with their text, octet strings and long integers in hex.
 */

export class BaseExtension implements ExtensionRecord {
  /**
   * Only the value in hex, whereas `value` has the whole extension, with OID and critical flag.
   */
  hexValue = '';
  name = '';
  oid = '';
  critical = false;
  value = '';

  /**
   * The OID serves as name here, which is final for unknown extensions; named classes replace it
   * afterwards.
   */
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
  // `getValue` also joins an octet string that was encoded in pieces.
  return extension.extnValue.getValue();
}

/**
 * Must stand above the first call of `extension`, which writes to it during loading.
 */
const EXTENSION_CLASSES = new Map<string, new () => BaseExtension>();

/**
 * The class for the extensions with this OID. Its objects bear the name in place of the OID, and have what `read` finds
 * in the DER of the value; until then what is `fresh`.
 */
function extension<T extends object>(
  oid: string,
  name: string,
  read: (der: ArrayBuffer) => T = () => ({}) as T,
  fresh: Partial<T> = {},
) {
  class NamedExtension extends BaseExtension {
    /**
     * The copy is shallow: objects not yet set share the arrays in `fresh`, so nobody may change
     * those in place.
     */
    constructor() {
      super();
      Object.assign(this, fresh);
    }

    override set(extension: pkijs.Extension): void {
      super.set(extension);
      // `read` runs before anything is assigned, so when it throws, the object still has the OID
      // as its name and its raw fields filled.
      Object.assign(this, { name, ...read(contentOf(extension)) });
    }
  }
  // A second class for the same OID would silently replace the first.
  EXTENSION_CLASSES.set(oid, NamedExtension);
  return NamedExtension as new () => BaseExtension & T;
}

/**
 * From here to `LogoType` there is no reader: these extensions get their name, but their content
 * stays undecoded in `hexValue`.
 */
export const SubjectDirectoryAttributes = extension(
  oids.id_SubjectDirectoryAttributes,
  'SubjectDirectoryAttributes',
);
export const HoldInstruction = extension(oids.id_HoldInstruction, 'HoldInstruction');
export const InvalidityDate = extension(oids.id_InvalidityDate, 'InvalidityDate');
export const FreshestCRL = extension(oids.id_FreshestCRL, 'FreshestCRL');
export const InhibitAnyPolicy = extension(oids.id_InhibitAnyPolicy, 'InhibitAnyPolicy');
export const TargetInformation = extension(oids.id_TargetInformation, 'TargetInformation');
export const NoRevAvail = extension(oids.id_NoRevAvail, 'NoRevAvail');
export const ExpiredCertsOnCRL = extension(oids.id_ExpiredCertsOnCRL, 'ExpiredCertsOnCRL');
export const SubjectAltPublicKeyInfo = extension(oids.id_SubjectAltPublicKeyInfo, 'SubjectAltPublicKeyInfo');
export const AltSignatureAlgorithm = extension(oids.id_AltSignatureAlgorithm, 'AltSignatureAlgorithm');
export const AltSignatureValue = extension(oids.id_AltSignatureValue, 'AltSignatureValue');
export const BiometricInfo = extension(oids.id_BiometricInfo, 'BiometricInfo');
export const QCStatements = extension(oids.id_QCStatements, 'QCStatements');
export const AuditIdentity = extension(oids.id_AuditIdentity, 'AuditIdentity');
export const SubjectInfoAccess = extension(oids.id_SubjectInfoAccess, 'SubjectInfoAccess');
export const LogoType = extension(oids.id_LogoType, 'LogoType');

/**
 * `keyIdentifier` therefore equals `hexValue` and includes tag and length: an identifier of 20
 * bytes begins with 04 14.
 */
export const SubjectKeyIdentifier = extension(
  oids.id_SubjectKeyIdentifier,
  'SubjectKeyIdentifier',
  // The DER of the key identifier's OCTET STRING.
  (der) => ({ keyIdentifier: Misc.arrayBufferToString(der) }),
);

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

/**
 * Expects the first byte of the bit string in the low eight bits and the second above it.
 * `keyCertSign` has index 5, so its mask is 0x80 >> 5 = 0x04; `decipherOnly`, the ninth, is the
 * top bit of the second byte, 0x8000.
 */
const toUsages = (bits: number) =>
  Object.fromEntries(
    KEY_USAGES.map((usage, index) => [usage, (bits & (index < 8 ? 0x80 >> index : 0x8000)) !== 0]),
  ) as Record<(typeof KEY_USAGES)[number], boolean>;

/**
 * The empty `bitString` tells a missing or unreadable value from one without any bit set, which
 * gives `0x0`.
 */
const NO_USAGE = { ...toUsages(0), bitString: '' };

/**
 * The constant alone would be just a value; this lets the same name serve as a type, as with a
 * declared class.
 */
export type KeyUsage = InstanceType<typeof KeyUsage>;
export const KeyUsage = extension(oids.id_KeyUsage, 'KeyUsage', readUsages, NO_USAGE);

/**
 * A value that isn't a BIT STRING counts as no usage and doesn't fail.
 */
function readUsages(der: ArrayBuffer): typeof NO_USAGE {
  const { result } = asn1js.fromBER(der);
  if (!(result instanceof asn1js.BitString)) return NO_USAGE;
  // DER drops trailing zero bits, so the second byte is there only for `decipherOnly`.
  const [first = 0, second = 0] = result.valueBlock.valueHexView;
  // The bytes 08 80 become 0x8008, which means `keyAgreement` and `decipherOnly`.
  const bits = (second << 8) | first;
  return { ...toUsages(bits), bitString: `0x${bits.toString(16)}` };
}

export const PrivateKeyUsagePeriod = extension(
  oids.id_PrivateKeyUsagePeriod,
  'PrivateKeyUsagePeriod',
  (der) => {
    // Either end of the period may be absent and is then undefined.
    const { notBefore, notAfter } = pkijs.PrivateKeyUsagePeriod.fromBER(der);
    return { notBefore, notAfter };
  },
);

const readAltNames = (der: ArrayBuffer) => ({ names: readNames(der, 'AltName') });
const readGeneralNames = (der: ArrayBuffer) => ({ names: readNames(der, 'GeneralNames') });
const NO_NAMES = { names: [] };

export type SubjectAltName = InstanceType<typeof SubjectAltName>;
export const SubjectAltName = extension(oids.id_SubjectAltName, 'SubjectAltName', readAltNames, NO_NAMES);
export const IssuerAlternativeName = extension(
  oids.id_IssuerAltName,
  'IssuerAlternativeName',
  readAltNames,
  NO_NAMES,
);
export const CertificateIssuer = extension(
  oids.id_CertificateIssuer,
  'CertificateIssuer',
  readGeneralNames,
  NO_NAMES,
);

export const BasicConstraints = extension(
  oids.id_BasicConstraints,
  'BasicConstraints',
  (der) => {
    // The toolkit hands over a very long integer as an object instead of a number, hence
    // `toNumber`.
    const { cA, pathLenConstraint } = pkijs.BasicConstraints.fromBER(der);
    return { ca: cA, pathLenConstraint: toNumber(pathLenConstraint) ?? 0 };
  },
  { ca: false, pathLenConstraint: 0 },
);

export const cRLNumber = extension(
  oids.id_CRLNumber,
  'cRLNumber',
  (der) => {
    const { result } = asn1js.fromBER(der);
    // For another type than INTEGER the left side is false, and `||` makes it 0.
    return { cRLNumber: (result instanceof asn1js.Integer && toNumber(result)) || 0 };
  },
  { cRLNumber: 0 },
);

export const NameConstraints = extension(oids.id_NameConstraints, 'NameConstraints', readNameConstraints);

export type CRLDistributionPoints = InstanceType<typeof CRLDistributionPoints>;
/**
 * Without `fresh`, `distributionPoints` exists only once `set` has run.
 */
export const CRLDistributionPoints = extension(
  oids.id_CRLDistributionPoints,
  'CRLDistributionPoints',
  (der) => ({ distributionPoints: readDistributionPoints(der) }),
);

/** Each qualifier becomes DER in hex. */
export const CertificatePolicies = extension(
  oids.id_CertificatePolicies,
  'CertificatePolicies',
  (der) => ({
    certificatePolicies: pkijs.CertificatePolicies.fromBER(der).certificatePolicies.map(
      ({ policyIdentifier, policyQualifiers }) => ({
        policyIdentifier,
        policyQualifiers: policyQualifiers?.map(({ policyQualifierId, qualifier }) => ({
          policyQualifierId,
          qualifier: Misc.arrayBufferToString((qualifier as asn1js.BaseBlock).toBER()),
        })),
      }),
    ),
  }),
  { certificatePolicies: [] },
);

export const PolicyMappings = extension(oids.id_PolicyMappings, 'PolicyMappings', (der) => ({
  mappings: pkijs.PolicyMappings.fromBER(der).mappings.map(({ issuerDomainPolicy, subjectDomainPolicy }) => ({
    issuerDomainPolicy,
    subjectDomainPolicy,
  })),
}));

export const AuthorityKeyIdentifier = extension(
  oids.id_AuthorityKeyIdentifier,
  'AuthorityKeyIdentifier',
  readAuthorityKey,
);

export const PolicyConstraints = extension(oids.id_PolicyConstraints, 'PolicyConstraints', (der) => {
  // No default of 0 here: 0 puts a constraint in force at once, while undefined means that the
  // certificate doesn't state it.
  const { requireExplicitPolicy, inhibitPolicyMapping } = pkijs.PolicyConstraints.fromBER(der);
  return { requireExplicitPolicy, inhibitPolicyMapping };
});

/**
 * `1.3.6.1.5.5.7.3.3` becomes `id-kp-codeSigning`, while an OID outside the table comes back
 * unchanged.
 */
const purpose = (oid: string): string => oids.KEY_PURPOSE_NAMES.get(oid) ?? oid;
const readPurposes = (der: ArrayBuffer) => ({
  keyPurposes: pkijs.ExtKeyUsage.fromBER(der).keyPurposes.map(purpose),
});

export type ExtendedKeyUsage = InstanceType<typeof ExtendedKeyUsage>;
/**
 * `purpose` is added to the registered class itself, so objects from `Extension.create` remain
 * instances of this export.
 */
export const ExtendedKeyUsage = Object.assign(
  extension(oids.id_ExtKeyUsage, 'ExtendedKeyUsage', readPurposes, { keyPurposes: [] }),
  { purpose },
);

export const AuthorityInfoAccess = extension(oids.id_AuthorityInfoAccess, 'AuthorityInfoAccess', (der) => ({
  infoAccess: readAccess(der),
}));

/** The object of every extension without a class of its own. */
export class Extension extends BaseExtension {
  /** Fails with the toolkit's message when a value isn't the structure that its OID asks for. */
  static create(extension: pkijs.Extension): BaseExtension {
    // The fallback inherits `set` unchanged, so an unknown extension never fails for its content.
    const Class = EXTENSION_CLASSES.get(extension.extnID) ?? Extension;
    const object = new Class();
    // An exception here leaves `create` before the return, so callers get no half-filled object.
    object.set(extension);
    return object;
  }
}
