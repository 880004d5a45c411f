import type { CsrResult, GenerateOptions } from '../../../common/token-results';
import type { BaseToken } from '../base-token';

export async function generate(
  _token: BaseToken,
  _format: string,
  _keyType: string,
  _keySize: string | number,
  _sigAlgo: string,
  _extractable: boolean,
  _options?: GenerateOptions,
): Promise<CsrResult> {
  throw new Error('not built yet');
}

/** The CKM_ number; throws for an unknown key type. */
export function getTargetKeyGenMechanism(_type: string): number {
  throw new Error('not built yet');
}

export function isKeyAlgoSupported(_token: BaseToken, _keyType: string): boolean {
  throw new Error('not built yet');
}

export function isSignAlgoSupported(_token: BaseToken, _signAlgo: string): boolean {
  throw new Error('not built yet');
}
