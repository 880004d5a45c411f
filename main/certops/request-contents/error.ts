export type CertReqInfoGenErrorCode =
  | 'MalformedProfile'
  | 'NotFoundRequiredUserInput'
  | 'NotFoundRequiredUserInfo'
  | 'MultipleUserInfoValues'
  | 'NotFoundReference'
  | 'InvalidValue';

/** The profile, the user's inputs and the user's record don't add up to a certificate request. */
export class CertReqInfoGenError extends Error {
  override readonly name = 'CertReqInfoGenError';

  /** `attribute` is the entry of the profile at fault, and `error` its id or a short text. */
  constructor(
    readonly errorCode: CertReqInfoGenErrorCode,
    readonly error: string,
    readonly attribute?: { name?: string },
  ) {
    super(`${errorCode}: ${error}`);
  }
}
