/*
 * Checks which library `loadCryptoki` picks for a path, and how errors of a JavaScript library
 * look from outside. The tests write small .cjs libraries into one temporary folder that they
 * share, so each uses file names of its own.
 */
import { mkdtempSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { appPaths } from '../host';
import { Pkcs11Error } from './error';
import { loadCryptoki } from './load';

const folder = mkdtempSync(join(homedir(), 'libs-'));

it('takes the JavaScript library of the same name where no native file lies', () => {
  // The name keeps its inner dot: only the last extension, .dylib, is exchanged for .cjs.
  writeFileSync(join(folder, 'libstore.1.cjs'), 'exports.createCryptoki = (libPath) => ({ libPath });');
  const path = join(folder, 'libstore.1.dylib');
  expect(loadCryptoki(path)).toEqual({ libPath: path });

  // From now on a file lies at the path itself, so the substitute no longer counts, even though
  // this file can't be loaded.
  writeFileSync(path, 'not a library');
  expect(() => loadCryptoki(path)).toThrow(/libstore/);
});

it('leaves what only stands in for a library out of an installed program', () => {
  vi.spyOn(appPaths, 'isPackaged', 'get').mockReturnValue(true);
  const text = 'exports.createCryptoki = (libPath) => ({ libPath });';
  writeFileSync(join(folder, 'own.cjs'), text);
  writeFileSync(join(folder, 'played.cjs'), `exports.isStandIn = true; ${text}`);
  const [own, played] = [join(folder, 'own.dylib'), join(folder, 'played.dylib')];
  expect(loadCryptoki(own)).toEqual({ libPath: own });
  expect(() => loadCryptoki(played)).toThrow(/played/);
  vi.restoreAllMocks();
});

it('knows the errors of a JavaScript library by their class, and shows them as JSON', () => {
  // This class shares nothing with the imported one but its name, which is what `instanceof` goes
  // by here.
  writeFileSync(
    join(folder, 'failing.cjs'),
    `class Pkcs11Error extends Error { name = 'Pkcs11Error'; code = 0xa0; method = 'C_Login'; }
     exports.createCryptoki = () => ({ C_Login() { throw new Pkcs11Error(); } });`,
  );
  const library = loadCryptoki(join(folder, 'failing.so'));
  expect(() => library.C_Login(Buffer.alloc(8), 1, 'wrong')).toThrow(Pkcs11Error);
  expect(new TypeError('other')).not.toBeInstanceOf(Pkcs11Error);
  expect(JSON.parse(JSON.stringify(new Pkcs11Error(0xa0, 'C_Login')))).toEqual({
    name: 'Pkcs11Error',
    message: 'CKR_PIN_INCORRECT raised by C_Login',
    code: 0xa0,
    method: 'C_Login',
  });
});

it('fails for a library that is not there', () => {
  expect(() => loadCryptoki(join(folder, 'missing.so'))).toThrow(/missing/);
});
