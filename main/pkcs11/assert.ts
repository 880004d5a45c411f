import { Session } from '../../platform/cryptoki/session';
import { TokenObject } from '../../platform/cryptoki/token-object';

/** Whether `value` has a member for which `test` holds. */
const hasMember = (value: unknown, name: string, test: (member: unknown) => boolean) =>
  typeof value === 'object' && value !== null && test((value as Record<string, unknown>)[name]);

/**
 * Checks of arguments. Modules and keys are known by their shape: their classes stand on everything here.
 */
export class Assert {
  static isSession(value: unknown): asserts value is Session {
    if (!(value instanceof Session)) throw new TypeError('PKCS#11 session is not initialized');
  }

  static isModule(value: unknown): void {
    if (!hasMember(value, 'getSlots', (member) => typeof member === 'function')) {
      throw new TypeError('PKCS#11 module is not initialized');
    }
  }

  static isCryptoKey(value: unknown): void {
    if (!hasMember(value, 'p11Object', (member) => member instanceof TokenObject)) {
      throw new TypeError('Object is not an instance of PKCS#11 CryptoKey');
    }
  }

  static requiredParameter(value: unknown, name: string): void {
    if (!value) throw new Error(`Absent mandatory parameter "${name}"`);
  }
}
