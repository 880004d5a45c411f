import { returnValueName } from '../../platform/cryptoki/error';

/** Ends a call with a return value. The call interface turns it into the error that names the function. */
export class Refusal extends Error {
  override readonly name = 'Refusal';

  constructor(readonly code: number) {
    super(returnValueName(code));
  }
}
