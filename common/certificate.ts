import type { CertStatus, KeyTypeStr } from './enums';

/** The certificate record as it travels to the windows, the local API and the scripts: plain JSON. */
export interface CertificateRecord {
  /** Position in the token's listing. */
  index: number;
  /** Token object id: "x509-", object handle, "-", CKA_ID, both in hex. */
  id: string;
  /** `id` without "x509-". */
  guid: string;
  ckaId: string;
  tokenId: string;
  tokenHash: string;
  keyStoreId: string;
  keyStorePath: string;
  keyStoreFriendlyName: string;
  keyStoreType: string;
  /** JSON text of a list of pairs: short name and the list of its values. */
  subject: string;
  issuer: string;
  /** Empty in the main process: the windows fill the maps from `subject` and `issuer`. */
  subjectMap: Record<string, string[]>;
  issuerMap: Record<string, string[]>;
  /** Content bytes of the serial number in lower-case hex, a leading 00 included. */
  serial: string;
  /** UTC date texts such as "Tue, 01 Jul 2025 08:05:09 GMT". */
  notBefore: string;
  notAfter: string;
  signatureAlgorithm: string;
  /** Base64 of the DER. */
  subjectPublicKeyInfo: string;
  /** SHA-256 of the base64 text `subjectPublicKeyInfo`, not of the DER. */
  spkiHash: string;
  /** Base64 of the DER, without armour lines. */
  pem: string;
  privateKey: boolean;
  /** Same as `ckaId`. */
  mid: string;
  privateKeyId: string;
  publicKeyId: string;
  secretKeyId: string;
  isCA: boolean;
  isSelfSigned: boolean;
  keyType: KeyTypeStr;
  /** Post-quantum parameter set, such as "ML-DSA-65"; absent for every other key. */
  pqcParamSet?: string;
  publicKey?: object;
  keySizeBits: number;
  extractable: boolean;
  extensions: ExtensionRecord[];
  canSign: boolean;
  canEncrypt: boolean;
  canVerify: boolean;
  canDecrypt: boolean;
  canDelete: boolean;
  /** By the dates, when the record was sent. */
  status: CertStatus;
  /** The extension of that kind, or an empty object. */
  crl: ExtensionRecord | Record<string, never>;
  ocsp: ExtensionRecord | Record<string, never>;
  thumbprintSha256: string;
  hasInstruction: boolean;
  /** Vendor-defined certificate attributes of the token, by their number. */
  certAttributes?: Record<string, string>;
  profileId?: string;
}

/** What every extension has; the kinds that the program reads add typed fields. */
export interface ExtensionRecord {
  /** The extension's value (the content of extnValue) in hex. */
  hexValue: string;
  name: string;
  oid: string;
  critical: boolean;
  /** The whole extension in hex. */
  value: string;
}

export type CertificateFileFormat = 'X509' | 'PKCS7' | 'PKCS12' | 'GLCK';

/** What the readers of certificate and key files give. */
export interface ParseResult<T extends CertificateRecord = CertificateRecord> {
  success: boolean;
  error: string;
  type: CertificateFileFormat | '';
  certs: T[];
  /** Base64 of the private key's PKCS#8 DER, from key containers only. */
  pkcs8?: string;
}
