/*
 * Connects SLH-DSA to the shared post-quantum mechanisms and prepares the templates for a new key
 * pair. Pure and pre-hash signing have separate entry points, and each returns nothing for a
 * format that isn't its own.
 */
import { KeyType } from '../../../platform/cryptoki/constants';
import { Logger } from '../../core/logger';
import { getHashCkm } from '../../pki/signature-algorithms';
import { newPair } from './new-pair';
import { type PqcMechanism, preHashMechanism, pureMechanism } from './pqc-mechanisms';
import { SLHDSAVariant } from './slh-dsa-keys';

const logger = Logger.getLogger('SLHDSA');

/** SLH-DSA signatures and key pairs. */
export class SLHDSA {
  static generateParam(signAlgo: string, format: string, options?: unknown): PqcMechanism | undefined {
    logger.silly(`generateParam():signAlgo=${signAlgo} format=${format}`);
    return pureMechanism('SLH-DSA', format, options);
  }

  /**
   * The options are parsed before the format is compared, so malformed ones throw whatever the
   * format.
   */
  static generateHashParam(signAlgo: string, format: string, options?: unknown): PqcMechanism | undefined {
    // Called only when the algorithm is plain HASH-SLH-DSA. Without a hash the result is no
    // mechanism at all.
    return preHashMechanism('SLH-DSA', signAlgo, format, options, ({ hashAlgo }) => {
      const hash = getHashCkm(hashAlgo);
      if (hash === undefined) logger.warn('generateHashParam():HASH-SLH-DSA requires options.hashAlgo');
      return hash;
    });
  }

  /** `keySize` is the name of a parameter set. */
  static getTemplateForKeyGen(keyId: string, keySize: string) {
    const { pub, prv } = newPair('SLH-DSA', KeyType.SLH_DSA, keyId, logger);
    // Throws for an unknown name, so no template comes back without a parameter set.
    const parameterSet = new SLHDSAVariant(keySize).getParameterSet();
    return {
      pubTemplate: { ...pub, token: true, verify: true, parameterSet },
      prvTemplate: { ...prv, sign: true },
    };
  }
}
