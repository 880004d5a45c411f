import type { CertificateRecord } from './certificate';
import type { CertStatus, EnrollStatus, InactiveCertStatus, ProfileStatus, YubiKeySlot } from './enums';

/** The web service's records of certificate profiles and issued certificates, as they travel: plain JSON. */

export type ProfileValueSource =
  'USER_INPUT' | 'FIXED_VALUE' | 'USER_INFO' | 'FROM_CSR' | 'FROM_OIDC' | 'GENERATED';

interface ProfileField {
  id: string;
  name: string;
  source: ProfileValueSource;
  /** Where `source` finds the value, such as the name of a member of the user's record. */
  sourceField?: string;
  mandatory?: boolean;
  multiValue?: boolean;
}

export interface SubjectAttribute extends ProfileField {
  oid: string;
  alias: string;
  type: string;
  value?: string;
}

export interface OtherNameValue {
  typeId: string;
  name: string;
  /** The string type of a single value. */
  type?: string;
  value?: string | { id: string; name: string; type: string; value?: string }[];
  /** The value of a type of its own: base64 of its DER. */
  b64Value?: string;
}

export interface ExtensionValue extends ProfileField {
  /** Key usages and purposes by name, one in each entry; flags and numbers in basic constraints. */
  value?: string | boolean | number | OtherNameValue;
}

export interface ProfileExtension {
  oid: string;
  name: string;
  alias: string;
  critical?: boolean;
  value: ExtensionValue[];
}

/** A script, or an action that the program brings along, to run once a certificate has been issued. */
export interface ScriptInfo {
  id: string;
  name: string;
  version: string;
  extension: string;
  /** "system" or "custom" for a script. The program's own actions have a name, such as "delete-inactive-certs". */
  type: string | { processName: string };
  platform: string;
  body: string;
  args?: string[];
  options?: Record<string, unknown>;
  enabled?: boolean;
  order?: number;
}

/** A text for the user on what to do with a certificate of the profile. */
export interface ProfileInstruction {
  externalId: string;
  instructionFileName: string;
  /** The file itself; only in answers to the question for it. */
  dataUri?: string;
}

export interface CertProfileRecord {
  id: string;
  name: string;
  /** The lowest version of this program that may use the profile. */
  version: string;
  description?: string;
  status?: ProfileStatus;
  systemName?: string;
  systemType?: string;
  externalId?: string;
  accountId?: string;
  extAcctId?: string;
  /** The registrations of this computer that offer the profile. */
  deviceIds?: string[];
  isForImport?: boolean;
  instructions?: ProfileInstruction[];
  x509: {
    issuer?: { alias: string; value: string }[];
    subject: SubjectAttribute[];
    extensions: ProfileExtension[];
    signature?: { name: string; oid: string };
    subjectPublicKeyInfo?: { algorithm: { name: string; oid: string }; keySize: number };
    validity?: { days: number };
  };
  policy: {
    /** `PolicyKSType` values or names of key stores. */
    allowedKeyStores?: string[];
    allowPrivateKeyExport?: boolean;
    /** Where a YubiKey keeps the key. */
    yubikeySlot?: YubiKeySlot;
    renewalWindowDays?: number;
    deleteInactiveCerts?: { enable: boolean; inactiveCertStatus: InactiveCertStatus[] };
    autoEnroll?: boolean;
    /** Somebody must agree to each request before the certificate is issued. */
    manualApproval?: boolean;
    allowDuplicate?: boolean;
    keyEscrowed?: boolean;
    hkwRecover?: { enable: boolean; auto: boolean };
    allowedUserGroups?: Record<string, string>;
    requireRequestorEmail?: boolean;
    requireAdobeTnc?: boolean;
    scriptData?: ScriptInfo[];
  };
  /** Added for the windows. */
  hksCerts?: HksCertRecord[];
}

export interface HksCertRecord {
  id: string;
  certProfileId: string;
  enrollmentId: string;
  thumbprintSha256: string;
  serialNumber: string;
  status: CertStatus;
  /** A renewal has superseded this certificate. */
  isRenewed?: boolean;
  needResume?: boolean;
  notBefore: string;
  notAfter: string;
  subjectMap: Record<string, string[]>;
  /** PEM text. */
  cert?: string;
  systemType?: string;
  userId?: string;
  /** The same certificate on a token of this computer. */
  hkwCert?: CertificateRecord;
}

/** A request for a certificate. */
export interface HksEnrollRecord {
  id: string;
  certProfileId: string;
  status: EnrollStatus;
  userId?: string;
}
