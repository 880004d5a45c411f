import { CKR } from './return-values';

/** "CKR_PIN_INCORRECT" for 0xa0; a number without a name appears in hexadecimal. */
export function returnValueName(code: number): string {
  return `CKR_${CKR[code] ?? `0x${code.toString(16)}`}`;
}

/** A PKCS#11 call failed. `code` is the CKR_ number, `method` the C function that gave it. */
export class Pkcs11Error extends Error {
  override readonly name = 'Pkcs11Error';

  constructor(
    readonly code: number,
    readonly method: string,
  ) {
    super(`${returnValueName(code)} raised by ${method}`);
  }

  /** Libraries written in JavaScript are bundled apart and throw their own copy of this class. */
  static override [Symbol.hasInstance](value: unknown): boolean {
    return value instanceof Error && value.name === 'Pkcs11Error';
  }

  /** The windows get errors as JSON, and `message` of an error is not enumerable. */
  toJSON(): { name: string; message: string; code: number; method: string } {
    return { name: this.name, message: this.message, code: this.code, method: this.method };
  }
}
