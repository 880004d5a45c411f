import { existsSync } from 'node:fs';
import { createRequire } from 'node:module';
import { parse, resolve } from 'node:path';
import { appPaths } from '../host';
import { NativeCryptoki } from './native';
import type { Cryptoki } from './types';

interface JavaScriptLibrary {
  createCryptoki(path: string): Cryptoki;
  /** Plays a store that other programs use too, for development: none of them sees what is put into it. */
  isStandIn?: boolean;
}

/**
 * Loads the PKCS#11 library at `path`. Where no such file lies, the JavaScript library of the same name
 * beside it takes its place: "libs/mac/some.cjs" for "libs/mac/some.dylib". An installed program has no use for those
 * that only stand in for something.
 */
export function loadCryptoki(path: string): Cryptoki {
  const { dir, name } = parse(resolve(path));
  const substitute = resolve(dir, `${name}.cjs`);
  if (existsSync(path) || !existsSync(substitute)) return new NativeCryptoki(path);
  const library: JavaScriptLibrary = createRequire(import.meta.url)(substitute);
  if (appPaths.isPackaged && library.isStandIn) return new NativeCryptoki(path);
  return library.createCryptoki(path);
}
