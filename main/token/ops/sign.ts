import type { Result } from '../../../common/result';
import type { DataResult } from '../../../common/token-results';
import type { BaseToken } from '../base-token';

export async function sign(
  _token: BaseToken,
  _certId: string,
  _sigAlgo: string,
  _format: string,
  _datab64: string,
  _options?: unknown,
): Promise<DataResult> {
  throw new Error('not built yet');
}

export async function verify(
  _token: BaseToken,
  _certId: string,
  _sigAlgo: string,
  _format: string,
  _datab64: string,
  _sigb64: string,
  _options?: unknown,
): Promise<Result> {
  throw new Error('not built yet');
}
