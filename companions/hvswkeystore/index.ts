import { parse, resolve } from 'node:path';
import { CKR } from '../../platform/cryptoki/constants';
import { Pkcs11Error } from '../../platform/cryptoki/error';
import type { Cryptoki } from '../../platform/cryptoki/types';
import { readJson } from './files';
import { KeyStoreLibrary } from './library';
import { Refusal } from './refusal';
import { type Settings, softwareKeyStore } from './settings';

/** The error that callers know, with the name of the call that failed. */
function toPkcs11Error(error: unknown, method: string): Pkcs11Error {
  if (error instanceof Refusal) return new Pkcs11Error(error.code, method);
  const isFull = (error as NodeJS.ErrnoException).code === 'ENOSPC';
  const failure = new Pkcs11Error(isFull ? CKR.DEVICE_MEMORY : CKR.FUNCTION_FAILED, method);
  failure.cause = error;
  return failure;
}

/**
 * The key store as a PKCS#11 library. It is the software key store unless `settings` say otherwise, or a JSON
 * file of the library's name beside it: "libs/some.json" for "libs/some.dylib". A library with such a file keeps
 * its tokens beside it too, unless the file names another folder. The settings are read again whenever slots are
 * listed, so that a device can be plugged in and pulled out.
 */
export function createCryptoki(path: string, settings: () => Partial<Settings> = () => ({})): Cryptoki {
  const { dir, name } = parse(resolve(path));
  const readSettings = (): Settings => {
    const beside = readJson<Partial<Settings>>(resolve(dir, `${name}.json`));
    const folder = resolve(dir, `${name}-tokens`);
    return { ...softwareKeyStore(), ...settings(), ...(beside && { folder, ...beside }) };
  };
  const library = new KeyStoreLibrary(path, readSettings);
  for (const method of Object.getOwnPropertyNames(KeyStoreLibrary.prototype)) {
    if (!method.startsWith('C_')) continue;
    const call = Reflect.get(library, method) as (...args: unknown[]) => unknown;
    const value = (...args: unknown[]) => {
      const fail = (error: unknown): never => {
        throw toPkcs11Error(error, method.replace(/Async$/, ''));
      };
      try {
        const result = call.apply(library, args);
        return result instanceof Promise ? result.catch(fail) : result;
      } catch (error) {
        return fail(error);
      }
    };
    Object.defineProperty(library, method, { value });
  }
  return library;
}
