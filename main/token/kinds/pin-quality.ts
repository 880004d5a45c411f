import type { PasswordPolicyRecord, PinQualityRecord } from '../../../common/token';
import { PasswordPolicy } from '../../pki/policies';

type Json = Readonly<Record<string, unknown>>;

/** One of the token's two PINs, as the software key store reports on it. */
export class PINStatus {
  status = 1;
  /** Times as the key store writes them. */
  lastSetup = '';
  lastLogin = '';
  /** Refused attempts. */
  failed = 0;
  update = 0;

  static create(json: Json): PINStatus {
    const status = new PINStatus();
    status.set(json);
    return status;
  }

  set(json: Json): void {
    this.status = wholeNumber(json.status);
    this.lastSetup = json.lsetup as string;
    this.lastLogin = json.llogin as string;
    this.failed = wholeNumber(json.failed);
    this.update = wholeNumber(json.update);
  }
}

/** The PIN rules that a token enforces. Tokens other than the software key store's tell only the two lengths. */
export class PINQuality implements PinQualityRecord {
  version: number | string = 'UNKNOWN';
  minimumLength = 0;
  maximumLength = 0;
  maximumAttempts = 0;
  /** Bits for the kinds of characters that a PIN needs. */
  format = 0;
  validity = 0;
  history = 0;
  /** Bits for further rules. */
  option = 0;
  so: PINStatus | null = null;
  user: PINStatus | null = null;

  /** Throws when the key store left out one of the two PINs. */
  static create(json: Json): PINQuality {
    const quality = new PINQuality();
    quality.set(json);
    return quality;
  }

  static fromPolicy(policy: PasswordPolicyRecord): PINQuality {
    const quality = new PINQuality();
    quality.minimumLength = policy.minLength;
    quality.maximumLength = policy.maxLength;
    quality.maximumAttempts = policy.lockout;
    quality.format = PasswordPolicy.charactersAsNumber(policy.characters);
    quality.validity = policy.expiration;
    quality.history = policy.history;
    quality.option = PasswordPolicy.complexityAsNumber(policy.complexity);
    return quality;
  }

  set(json: Json): void {
    this.version = json.idvers as number | string;
    this.minimumLength = wholeNumber(json.minLen);
    this.maximumLength = wholeNumber(json.maxLen);
    this.maximumAttempts = wholeNumber(json.maxtry);
    this.format = wholeNumber(json.format);
    this.validity = wholeNumber(json.expire);
    this.history = wholeNumber(json.histry);
    this.option = wholeNumber(json.option);
    this.so = PINStatus.create(json.so as Json);
    this.user = PINStatus.create(json.user as Json);
  }
}

/** The key store writes numbers as such or as digits. */
function wholeNumber(value: unknown): number {
  return Number.parseInt(String(value), 10);
}
