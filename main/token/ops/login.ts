import type { UserType } from '../../../common/enums';
import type { Result } from '../../../common/result';
import type { BaseToken } from '../base-token';

export async function open(_token: BaseToken, _rw: boolean): Promise<Result> {
  throw new Error('not built yet');
}

export async function close(_token: BaseToken): Promise<Result> {
  throw new Error('not built yet');
}

export async function login(
  _token: BaseToken,
  _userType: UserType,
  _pin: string,
  _load: boolean,
): Promise<Result> {
  throw new Error('not built yet');
}

export async function loginByPinPad(_token: BaseToken, _method: string): Promise<Result> {
  throw new Error('not built yet');
}

export async function logout(_token: BaseToken, _userType?: UserType): Promise<Result> {
  throw new Error('not built yet');
}
