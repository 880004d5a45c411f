/**
 * Dotted object identifiers of X.509 extensions, and a table with readable names for key purposes.
 * The extension classes are registered under these strings and found again by the identifier that
 * a certificate carries. The comparison is one of plain text, so a wrong digit raises no error:
 * the extension is just treated as an unknown one.
 */
export const id_SubjectDirectoryAttributes = '2.5.29.9';
export const id_SubjectKeyIdentifier = '2.5.29.14';
export const id_KeyUsage = '2.5.29.15';
export const id_PrivateKeyUsagePeriod = '2.5.29.16';
export const id_SubjectAltName = '2.5.29.17';
export const id_IssuerAltName = '2.5.29.18';
export const id_BasicConstraints = '2.5.29.19';
/**
 * This one and the next three belong to revocation lists and their entries rather than to
 * certificates.
 */
export const id_CRLNumber = '2.5.29.20';
export const id_HoldInstruction = '2.5.29.23';
export const id_InvalidityDate = '2.5.29.24';
export const id_CertificateIssuer = '2.5.29.29';
export const id_NameConstraints = '2.5.29.30';
export const id_CRLDistributionPoints = '2.5.29.31';
export const id_CertificatePolicies = '2.5.29.32';
export const id_PolicyMappings = '2.5.29.33';
export const id_AuthorityKeyIdentifier = '2.5.29.35';
export const id_PolicyConstraints = '2.5.29.36';
export const id_ExtKeyUsage = '2.5.29.37';
export const id_FreshestCRL = '2.5.29.46';
export const id_InhibitAnyPolicy = '2.5.29.54';
export const id_TargetInformation = '2.5.29.55';
export const id_NoRevAvail = '2.5.29.56';
export const id_ExpiredCertsOnCRL = '2.5.29.60';
/**
 * This one and the next two are for a second key and signature beside the usual ones.
 */
export const id_SubjectAltPublicKeyInfo = '2.5.29.72';
export const id_AltSignatureAlgorithm = '2.5.29.73';
export const id_AltSignatureValue = '2.5.29.74';
/**
 * From here on the arc is 1.3.6.1.5.5.7.1 of PKIX, no longer 2.5.29.
 */
export const id_AuthorityInfoAccess = '1.3.6.1.5.5.7.1.1';
export const id_BiometricInfo = '1.3.6.1.5.5.7.1.2';
export const id_QCStatements = '1.3.6.1.5.5.7.1.3';
export const id_AuditIdentity = '1.3.6.1.5.5.7.1.4';
export const id_SubjectInfoAccess = '1.3.6.1.5.5.7.1.11';
export const id_LogoType = '1.3.6.1.5.5.7.1.12';

/** Purposes of an extended key usage; any other stands as its dotted OID. */
export const KEY_PURPOSE_NAMES: ReadonlyMap<string, string> = new Map([
  ['2.5.29.37.0', 'anyExtendedKeyUsage'],
  ['1.3.6.1.5.5.7.3.1', 'id-kp-serverAuth'],
  ['1.3.6.1.5.5.7.3.2', 'id-kp-clientAuth'],
  ['1.3.6.1.5.5.7.3.3', 'id-kp-codeSigning'],
  ['1.3.6.1.5.5.7.3.4', 'id-kp-emailProtection'],
  ['1.3.6.1.5.5.7.3.8', 'id-kp-timeStamping'],
  ['1.3.6.1.5.5.7.3.9', 'id-kp-OCSPSigning'],
  ['1.3.6.1.5.2.3.5', 'id-pkinit-KPKdc'],
  ['1.2.840.113635.100.4.4', 'id-appleExtendedKeyUsage'],
  ['1.3.6.1.5.5.7.3.36', 'id-kp-documentSigning'],
  ['1.2.840.113583.1.1.5', 'id-adobeAuthenticDocumentTrust'],
  ['1.3.6.1.4.1.311.3.10.3.12', 'id-microsoftDocumentSigning'],
]);
