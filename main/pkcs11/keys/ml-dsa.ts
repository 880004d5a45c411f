import { v7 as uuidv7 } from 'uuid';
import { KeyType } from '../../../platform/cryptoki/constants';
import { Logger } from '../../core/logger';
import { getHashCkm } from '../../pki/signature-algorithms';
import { fromHex } from './der';
import { MLDSAVariant } from './ml-dsa-keys';
import { type PqcMechanism, preHashMechanism, pureMechanism } from './pqc-mechanisms';

const logger = Logger.getLogger('MLDSA');

/** ML-DSA signatures and key pairs. */
export class MLDSA {
  static generateParam(signAlgo: string, format: string, options?: unknown): PqcMechanism | undefined {
    logger.info(`generateParam():signAlgo=${signAlgo} format=${format}`);
    return pureMechanism('ML-DSA', format, options);
  }

  static generateHashParam(signAlgo: string, format: string, options?: unknown): PqcMechanism | undefined {
    return preHashMechanism('ML-DSA', signAlgo, format, options, ({ hashAlgo }) => {
      if (hashAlgo) return getHashCkm(hashAlgo);
      logger.error('generateHashParam():HASH-ML-DSA requires hashAlgo');
      throw new Error('HASH-ML-DSA requires hashAlgo');
    });
  }

  /** `keySize` is the name of a parameter set. */
  static getTemplateForKeyGen(keyId: string, keySize: string) {
    const uuid = uuidv7();
    const id = fromHex(keyId);
    const parameterSet = new MLDSAVariant(keySize).getParameterSet();
    logger.debug(`getTemplateForKeyGen():uuid=${uuid} id=${keyId} parameterSet=${parameterSet}`);
    return {
      pubTemplate: {
        keyType: KeyType.ML_DSA,
        label: `ML-DSA-PUBLIC-${uuid}`,
        id,
        parameterSet,
        token: true,
        verify: true,
      },
      prvTemplate: {
        keyType: KeyType.ML_DSA,
        label: `ML-DSA-PRIVATE-${uuid}`,
        id,
        token: true,
        private: true,
        sensitive: true,
        sign: true,
      },
    };
  }
}
