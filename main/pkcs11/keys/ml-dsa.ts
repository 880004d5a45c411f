/*
 * Picks the ML-DSA signing mechanism, pure or pre-hash, and builds the templates of a new key
 * pair. Matching formats and parsing options is left to helpers that take the family name; this
 * class adds the hash lookup and the parameter set. It keeps no state.
 */
import { KeyType } from '../../../platform/cryptoki/constants';
import { Logger } from '../../core/logger';
import { getHashCkm } from '../../pki/signature-algorithms';
import { MLDSAVariant } from './ml-dsa-keys';
import { newPair } from './new-pair';
import { type PqcMechanism, preHashMechanism, pureMechanism } from './pqc-mechanisms';

const logger = Logger.getLogger('MLDSA');

/** ML-DSA signatures and key pairs. */
export class MLDSA {
  static generateParam(signAlgo: string, format: string, options?: unknown): PqcMechanism | undefined {
    logger.info(`generateParam():signAlgo=${signAlgo} format=${format}`);
    // The algorithm name is only logged; format and options decide.
    return pureMechanism('ML-DSA', format, options);
  }

  static generateHashParam(signAlgo: string, format: string, options?: unknown): PqcMechanism | undefined {
    return preHashMechanism('ML-DSA', signAlgo, format, options, ({ hashAlgo }) => {
      // Asked for the generic name, which has no hash of its own. An unsupported hash ends in no
      // mechanism, a missing one in an error.
      if (hashAlgo) return getHashCkm(hashAlgo);
      logger.error('generateHashParam():HASH-ML-DSA requires hashAlgo');
      throw new Error('HASH-ML-DSA requires hashAlgo');
    });
  }

  /** `keySize` is the name of a parameter set. */
  static getTemplateForKeyGen(keyId: string, keySize: string) {
    const { pub, prv } = newPair('ML-DSA', KeyType.ML_DSA, keyId, logger);
    // Throws for an unknown name, so no template is returned.
    const parameterSet = new MLDSAVariant(keySize).getParameterSet();
    logger.debug(`getTemplateForKeyGen():parameterSet=${parameterSet}`);
    return {
      pubTemplate: { ...pub, parameterSet, token: true, verify: true },
      prvTemplate: { ...prv, sign: true },
    };
  }
}
