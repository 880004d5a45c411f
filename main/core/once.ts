/** Makes an object at its first use, and gives the same one from then on. */
export function once<T extends object>(create: () => T): () => T {
  let object: T | undefined;
  return () => {
    object ??= create();
    return object;
  };
}
