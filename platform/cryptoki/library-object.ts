import type { Cryptoki, Handle } from './types';

/** Something that belongs to a loaded library. */
export class LibraryObject {
  constructor(readonly lib: Cryptoki) {}
}

/** Something that a library knows by a handle. */
export class HandleObject extends LibraryObject {
  constructor(
    readonly handle: Handle,
    lib: Cryptoki,
  ) {
    super(lib);
  }
}
