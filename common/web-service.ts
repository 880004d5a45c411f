import type { AuthSetting, OAuth2Setting } from './device-setting';
import type { EnrollStatus } from './enums';
import type { KeyStorePolicyRecord } from './token';

/**
 * What travels between the program and the web service besides profiles, certificates and users: plain JSON.
 * Answers hold more members than those named here.
 */

export interface HealthRecord {
  /** "UP" when the service works. */
  status: string;
  /** A semantic version. */
  version?: string;
}

/** How the people of an account sign in. */
export interface AuthConfigRecord
  extends Pick<AuthSetting, 'id' | 'accountId' | 'extAcctId' | 'systemType' | 'clientAuthHost'> {
  authType: string;
  oauth2Config?: OAuth2Config;
}

/** Here commas separate the scopes. */
export interface OAuth2Config extends OAuth2Setting {
  clientSecret?: string;
}

export interface AccountRecord {
  id: string;
  /** The registrations of this computer that know the account. */
  deviceIds?: string[];
}

export interface ClientPolicyRecord {
  id: string;
  /** `name` is the id of the key store that the policy is for. */
  keyStores: KeyStorePolicyRecord[];
  /** The registrations of this computer that the policy was found for. */
  deviceIds?: string[];
}

/** Proves who has signed in: one of both, as the account's configuration wants it. */
export interface SignInProof {
  accessToken?: string;
  oauth2HybridRequest?: OAuth2HybridRequest;
}

/** Lets the web service redeem the authorization code. */
interface OAuth2HybridRequest {
  authorizationCode: string;
  state: string;
  codeVerifier: string;
}

export interface ReissueDeviceRequest {
  /** Base64 of the DER, without armour lines. */
  csr: string;
  /** `keyId` of the registration that is to come. */
  deviceKeyId: string;
}

export interface RegisterDeviceRequest extends ReissueDeviceRequest, SignInProof {
  /** Registrations of this computer that have ended before their certificates expire. */
  existingDeviceIds: string[];
}

export interface DeviceRegistration {
  id: string;
  /** PEM text or base64. */
  deviceCert?: string;
  certType?: 'PKCS7' | 'X509';
  userId?: string;
  createdAt?: string;
  updatedAt?: string;
}

export interface SyncUserRequest extends SignInProof {
  userId: string;
}

/** Which issued certificates to list; without any all of them. */
export interface CertFilter {
  profileId?: string;
  serialNumber?: string;
  spkiHashSha256?: string;
  thumbprintSha256?: string;
  enrollmentId?: string;
}

export interface EnrollRequest {
  profileId: string;
  /** PEM text. */
  csr: string;
  /** What the user has entered, by the name of the field. */
  nvp?: Record<string, unknown>;
  requestorEmail?: string;
  /** Absent when nobody was asked. */
  tncAccepted?: boolean;
}

export interface RenewalEnrollRequest {
  /** Of the web service's record of the certificate. */
  certId: string;
  /** PEM text. */
  csr: string;
  tncAccepted?: boolean;
}

/** What the key of a certificate signs to have the certificate renewed. */
export const RENEWAL_PROOF = 'renew-proof';

export interface RenewRequest {
  enrollmentId: string;
  /** `RENEWAL_PROOF`, signed with the key of the certificate that is being renewed. */
  toBeSignedString: string;
  signatureBase64: string;
  /** Absent for post-quantum keys. */
  signatureAlgorithm?: string;
}

export interface EnrollAnswer {
  id: string;
  /** Only "READY" leads on to the certificate. */
  status: EnrollStatus;
  systemType?: string;
}

/** A certificate that was issued, or recovered with its key. */
export interface IssuedCertificate {
  certType: 'X509' | 'PKCS7' | 'PKCS12';
  /** PEM text or base64. */
  cert: string;
  /** Opens a PKCS#12 container. */
  p12Password?: string;
  thumbprintSha256?: string;
  /** The earlier certificate that came back in place of a new one. */
  recoverCertExtId?: string;
  id?: string;
  systemType?: string;
  serialNumber?: string;
  extAcctId?: string;
}
