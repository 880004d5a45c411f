import type { Result } from '../../../common/result';
import type { BaseToken } from '../base-token';

export async function deleteCert(_token: BaseToken, _certId: string): Promise<Result> {
  throw new Error('not built yet');
}
