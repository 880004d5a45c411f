import type { DataResult } from '../../../common/token-results';
import type { BaseToken } from '../base-token';

export async function encrypt(
  _token: BaseToken,
  _certId: string,
  _paddingType: string,
  _hashAlgo: string,
  _datab64: string,
): Promise<DataResult> {
  throw new Error('not built yet');
}

export async function decrypt(
  _token: BaseToken,
  _certId: string,
  _paddingType: string,
  _hashAlgo: string,
  _datab64: string,
): Promise<DataResult> {
  throw new Error('not built yet');
}
