import { PRE_HASH_MECHANISMS } from '../../pki/signature-algorithms';
import { HashSignAdditionalContextParams, SignAdditionalContextParams } from '../params';
import { type PqcSignOptions, parsePqcSignOptions } from './pqc-sign-options';

export interface PqcMechanism {
  name: string;
  params: SignAdditionalContextParams | HashSignAdditionalContextParams;
}

type PqcFamily = 'ML-DSA' | 'SLH-DSA';

/** The pure mechanism of a family, or nothing for another format. */
export function pureMechanism(family: PqcFamily, format: string, options: unknown): PqcMechanism | undefined {
  if (format.toUpperCase() !== family) return undefined;
  const { hedgeVariant, context } = parsePqcSignOptions(options);
  return {
    name: family.replace('-', '_'),
    params: new SignAdditionalContextParams(hedgeVariant, context),
  };
}

/**
 * The pre-hash mechanism of a family. A hash in the algorithm's name stands in the mechanism's name too; the
 * generic name takes the hash from the options, by `findHash`. Nothing for other formats and algorithms.
 */
export function preHashMechanism(
  family: PqcFamily,
  signAlgo: string,
  format: string,
  options: unknown,
  findHash: (options: PqcSignOptions) => number | undefined,
): PqcMechanism | undefined {
  const parsed = parsePqcSignOptions(options);
  const { hedgeVariant, context } = parsed;
  const generic = `HASH-${family}`;
  const algorithm = signAlgo.toUpperCase();
  if (format.toUpperCase() !== generic) return undefined;
  const name = algorithm.replaceAll('-', '_');
  if (algorithm === generic) {
    const hash = findHash(parsed);
    if (hash === undefined) return undefined;
    return { name, params: new HashSignAdditionalContextParams(hash, hedgeVariant, context) };
  }
  if (![...PRE_HASH_MECHANISMS.keys()].some((hash) => algorithm === `${generic}-${hash}`)) return undefined;
  return { name, params: new SignAdditionalContextParams(hedgeVariant, context) };
}
