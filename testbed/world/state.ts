import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { CertProfileRecord, HksCertRecord, HksEnrollRecord } from '../../common/cert-profile';
import type { UserInfo } from '../../common/user-info';
import type { AccountRecord, AuthConfigRecord, ClientPolicyRecord } from '../../common/web-service';

/** Everything that lasts. Tests and people may change any of it while the world runs. */
export interface State {
  settings: Settings;
  accounts: AccountRecord[];
  /** Addresses that begin with "/" are this service's own. */
  authConfigs: AuthConfigRecord[];
  people: Person[];
  profiles: Profile[];
  clientPolicies: ClientPolicyRecord[];
  update: Update;
  devices: Device[];
  enrollments: Enrollment[];
  certificates: IssuedRecord[];
  authorities: Partial<Record<AuthorityId, StoredAuthority>>;
}

export interface Settings {
  /** The form of certificates that travel without a key. */
  certType: 'X509' | 'PKCS7';
  deviceCertDays: number;
  /** Whether a new registration brings back an earlier one of the same computer. */
  revivesDevices: boolean;
}

export type Person = Partial<Omit<UserInfo, 'getValue'>> & {
  id: string;
  userName: string;
  name: string;
  /** They see the profiles that are open to one of these. */
  groups: string[];
};

export type Profile = CertProfileRecord & { status: string; instructionTexts?: Record<string, string> };

/** A version of the program that the update feed offers. */
export interface Update {
  version: string;
  file: string;
  /** Base64. */
  content: string;
}

/** One registration of a computer. */
export interface Device {
  id: string;
  keyId: string;
  personId: string;
  /** SHA-256 of the device certificate, in hex. */
  thumbprint: string;
  notAfter: string;
  isValid: boolean;
  createdAt: string;
}

export interface Enrollment extends HksEnrollRecord {
  userId: string;
  /** Base64 of the DER. */
  csr: string;
  /** The certificate that this one is to replace. */
  renews?: string;
}

/** A certificate as the service lists it, with what it keeps to itself. */
export interface IssuedRecord {
  record: HksCertRecord & { userId: string; cert: string };
  authority: AuthorityId;
  revocation?: Revocation;
  /** Base64 of the PKCS#8 form. */
  escrowedKey?: string;
}

export interface Revocation {
  at: string;
  /** CRLReason of RFC 5280, section 5.3.1. */
  reason?: number;
}

/** "root" certifies the others; these issue by the kind of their key. */
export type AuthorityId = 'root' | 'ecdsa' | 'rsa';

export interface StoredAuthority {
  /** Base64 of the PKCS#8 form. */
  key: string;
  /** Base64 of the DER. */
  certificate: string;
}

/** The state in a file that only its owner can read: it holds keys. */
export class StateFile {
  private readonly path: string;

  constructor(private readonly folder: string) {
    this.path = join(folder, 'state.json');
  }

  load(): State | undefined {
    try {
      return JSON.parse(readFileSync(this.path, 'utf8'));
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined;
      throw new Error(`${this.path} can't be read; without it the world starts anew`, { cause: error });
    }
  }

  save(state: State): void {
    mkdirSync(this.folder, { recursive: true, mode: 0o700 });
    writeFileSync(`${this.path}.new`, JSON.stringify(state, null, 2), { mode: 0o600 });
    renameSync(`${this.path}.new`, this.path);
  }
}
