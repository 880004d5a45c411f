/** Reading changes nothing, so what fails is tried once more. */
export function readTwice<T>(read: () => T): T {
  try {
    return read();
  } catch {
    return read();
  }
}
