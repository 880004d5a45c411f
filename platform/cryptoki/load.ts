import { existsSync } from 'node:fs';
import { createRequire } from 'node:module';
import { parse, resolve } from 'node:path';
import { NativeCryptoki } from './native';
import type { Cryptoki } from './types';

/**
 * Loads the PKCS#11 library at `path`. Where no such file lies, the JavaScript library of the same name
 * beside it takes its place: "libs/mac/some.cjs" for "libs/mac/some.dylib". It exports
 * `createCryptoki(path)`.
 */
export function loadCryptoki(path: string): Cryptoki {
  const { dir, name } = parse(resolve(path));
  const substitute = resolve(dir, `${name}.cjs`);
  if (existsSync(path) || !existsSync(substitute)) return new NativeCryptoki(path);
  const library = createRequire(import.meta.url)(substitute) as {
    createCryptoki(path: string): Cryptoki;
  };
  return library.createCryptoki(path);
}
