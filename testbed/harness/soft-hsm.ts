import { mkdirSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { loadCryptoki } from '../../platform/cryptoki/load';
import type { Cryptoki } from '../../platform/cryptoki/types';

/** A native library by somebody else, with one set of tokens for the whole test file. */
export function softHsm(): Cryptoki {
  const tokens = join(homedir(), 'softhsm');
  mkdirSync(tokens, { recursive: true });
  const configuration = join(homedir(), 'softhsm2.conf');
  writeFileSync(configuration, `directories.tokendir = ${tokens}\nlog.level = ERROR\n`);
  process.env.SOFTHSM2_CONF = configuration;
  return loadCryptoki('/usr/lib/softhsm/libsofthsm2.so');
}
