import type { UserType } from '../../../common/enums';
import type { Result } from '../../../common/result';
import type { BaseToken } from '../base-token';

export async function verifyPIN(_token: BaseToken, _pin: string): Promise<boolean> {
  throw new Error('not built yet');
}

export async function changePIN(
  _token: BaseToken,
  _pin: string,
  _newpin: string,
  _userType: UserType,
): Promise<Result> {
  throw new Error('not built yet');
}

export async function initToken(
  _token: BaseToken,
  _sopin: string,
  _pin: string,
  _label: string,
): Promise<Result> {
  throw new Error('not built yet');
}
