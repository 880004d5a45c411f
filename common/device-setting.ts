import type { CertificateRecord } from './certificate';
import type { PinPolicyRecord } from './token';

/** One registration of this computer with the web service. Times are ISO 8601 texts in UTC. */
export interface DeviceSetting {
  /** Given by the web service. */
  id: string;
  /** CKA_ID of the device key pair, in hex. */
  keyId: string;
  hostURL: string;
  authSetting: AuthSetting;
  /** The device certificate: base64 of the DER. */
  certb64: string;
  cert: CertificateRecord;
  userId: string;
  /** Takes the calls that are made with the device certificate. */
  clientAuthHost?: string;
  /** False once the registration has ended. */
  valid: boolean;
  createdAt: string | null;
  updatedAt: string;
  pinPolicy?: PinPolicyRecord;
  /** Registrations that ended the moment this one was stored. Absent once they are stored as ended themselves. */
  replaces?: string[];
}

/** How the user signed in for a registration. */
export interface AuthSetting {
  id: string;
  type: string;
  accountId: string;
  extAcctId: string;
  /** A `SystemType`. */
  systemType: string;
  oauth2setting: OAuth2Setting;
  clientAuthHost?: string;
  createdAt: string;
  updatedAt: string;
}

/** Who redeems the authorization code. */
export enum OAuth2InitType {
  SERVER = 'SERVER',
  /** This program. */
  CLIENT = 'CLIENT',
  /** The web service. */
  HYBRID = 'HYBRID',
}

export interface OAuth2Setting {
  id: string;
  name: string;
  /** Separated by blanks. */
  scope: string;
  clientId: string;
  grantType: string;
  initType: OAuth2InitType;
  withPkce: boolean;
  issuer: string;
  useDiscovery: boolean;
  authorizationEndpoint: string;
  tokenEndpoint: string;
  userinfoEndpoint: string;
  jwksUri: string;
  redirectUri: string;
  initiateUri: string;
}
