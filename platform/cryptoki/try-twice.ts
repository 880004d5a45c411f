/** For what changes nothing on a token: a call that fails once does no harm then. */
export function tryTwice<T>(work: () => T): T {
  try {
    return work();
  } catch {
    return work();
  }
}
