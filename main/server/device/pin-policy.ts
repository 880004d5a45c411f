import { randomUUID } from 'node:crypto';
import type { PasswordPolicyRecord, PinPolicyRecord, PinQualityRecord } from '../../../common/token';
import { PasswordPolicy } from '../../pki/policies';

/** The rules that an account sets for the PINs of the software key store, and how far they are in force. */
export class PINPolicy implements PinPolicyRecord {
  id: string = randomUUID();
  enable = false;
  needToApply = false;
  appliedDate: string | Date | null = null;
  applyPeriod = 14;
  pinChanged = false;
  pinChangePeriod = null;
  pinLastChanged = null;
  quality: PinQualityRecord | null = null;
  passwordPolicy: PasswordPolicyRecord | null = null;

  static fromJSON(record: Partial<PinPolicyRecord> = {}): PINPolicy {
    return Object.assign(new PINPolicy(), record);
  }

  /** Whether the key store enforces exactly these rules. */
  compareQualityAndPolicy(): boolean {
    const { quality, passwordPolicy: policy } = this;
    if (!quality || !policy) return false;
    return (
      quality.minimumLength === policy.minLength &&
      quality.maximumLength === policy.maxLength &&
      quality.history === policy.history &&
      quality.validity === policy.expiration &&
      quality.maximumAttempts === policy.lockout &&
      quality.format === PasswordPolicy.charactersAsNumber(policy.characters) &&
      quality.option === PasswordPolicy.complexityAsNumber(policy.complexity)
    );
  }

  /** Tests the length alone. */
  validate(pin: string): boolean {
    return !this.passwordPolicy || Object.assign(new PasswordPolicy(), this.passwordPolicy).validate(pin);
  }
}
