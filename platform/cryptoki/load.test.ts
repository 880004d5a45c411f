import { mkdtempSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { loadCryptoki } from './load';

const folder = mkdtempSync(join(homedir(), 'libs-'));

it('takes the JavaScript library of the same name where no native file lies', () => {
  writeFileSync(join(folder, 'libstore.1.cjs'), 'exports.createCryptoki = (libPath) => ({ libPath });');
  const path = join(folder, 'libstore.1.dylib');
  expect(loadCryptoki(path)).toEqual({ libPath: path });

  writeFileSync(path, 'not a library');
  expect(() => loadCryptoki(path)).toThrow(/libstore/);
});

it('fails for a library that is not there', () => {
  expect(() => loadCryptoki(join(folder, 'missing.so'))).toThrow(/missing/);
});
