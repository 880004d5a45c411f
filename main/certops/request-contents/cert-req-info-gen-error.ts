import type { ExtensionValue, SubjectAttribute } from '../../../common/cert-profile';
import { AppException } from '../../core/errors';

export type CertReqInfoGenErrorCode =
  | 'MalformedProfile'
  | 'NotFoundRequiredUserInput'
  | 'NotFoundRequiredUserInfo'
  | 'MultipleUserInfoValues'
  | 'NotFoundReference'
  | 'InvalidValue';

/** A profile, or what it asks of the user, doesn't make a certificate request. */
export class CertReqInfoGenError extends AppException {
  override readonly name = 'CertReqInfoGenError';

  constructor(
    readonly errorCode: CertReqInfoGenErrorCode,
    /** The id of the entry at fault, or a short text. */
    readonly error: string,
    readonly attribute?: ProfileEntry,
  ) {
    super(`${errorCode}: ${error}`);
  }
}

/** What of a profile's entry tells where its value comes from. */
export type ProfileEntry = Omit<SubjectAttribute | ExtensionValue, 'value'>;
