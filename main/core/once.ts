/** Makes the one object of a class at its first use. */
export function once<T extends object>(create: () => T): () => T {
  let object: T | undefined;
  return () => {
    object ??= create();
    return object;
  };
}
