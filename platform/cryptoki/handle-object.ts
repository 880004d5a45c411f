import type { Cryptoki, Handle } from './types';

/** Something that a library knows by a handle. */
export class HandleObject {
  constructor(
    readonly handle: Handle,
    readonly lib: Cryptoki,
  ) {}
}
