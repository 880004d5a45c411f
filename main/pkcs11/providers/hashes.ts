import * as core from 'webcrypto-core';
import { MechanismEnum, RsaMgf } from '../../../platform/cryptoki/constants';
import type { CryptoKey } from '../crypto-key';

type Spelling = 'SHA1' | 'SHA224' | 'SHA256' | 'SHA384' | 'SHA512';

/** The hashes of signatures as the names of mechanisms spell them. */
const SPELLINGS = new Map<string, Spelling>([
  ['SHA-1', 'SHA1'],
  ['SHA-224', 'SHA224'],
  ['SHA-256', 'SHA256'],
  ['SHA-384', 'SHA384'],
  ['SHA-512', 'SHA512'],
]);

export function spellHash(name: string): Spelling {
  const spelling = SPELLINGS.get(name.toUpperCase());
  if (spelling) return spelling;
  throw new core.OperationError(`Cannot create PKCS11 mechanism from algorithm '${name}'`);
}

/** The hash as the parameters of RSA mechanisms name it, with the mask generation function of the same hash. */
export function hashParameters(name: string): [hash: MechanismEnum, mgf: RsaMgf] {
  const spelling = spellHash(name);
  return [MechanismEnum[spelling], RsaMgf[`MGF1_${spelling}`]];
}

/** The hash that a key is bound to. */
export function hashOf({ algorithm }: CryptoKey): string {
  return algorithm.hash?.name ?? '';
}
