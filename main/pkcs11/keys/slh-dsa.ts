import { v7 as uuidv7 } from 'uuid';
import { KeyType } from '../../../platform/cryptoki/constants';
import { Logger } from '../../core/logger';
import { getHashCkm } from '../../pki/signature-algorithms';
import { fromHex } from './der';
import { type PqcMechanism, preHashMechanism, pureMechanism } from './pqc-mechanisms';
import { SLHDSAVariant } from './slh-dsa-keys';

const logger = Logger.getLogger('SLHDSA');

/** SLH-DSA signatures and key pairs. */
export class SLHDSA {
  static generateParam(signAlgo: string, format: string, options?: unknown): PqcMechanism | undefined {
    logger.silly(`generateParam():signAlgo=${signAlgo} format=${format}`);
    return pureMechanism('SLH-DSA', format, options);
  }

  static generateHashParam(signAlgo: string, format: string, options?: unknown): PqcMechanism | undefined {
    return preHashMechanism('SLH-DSA', signAlgo, format, options, ({ hashAlgo }) => {
      const hash = getHashCkm(hashAlgo);
      if (hash === undefined) logger.warn('generateHashParam():HASH-SLH-DSA requires options.hashAlgo');
      return hash;
    });
  }

  /** `keySize` is the name of a parameter set. */
  static getTemplateForKeyGen(keyId: string, keySize: string) {
    const uuid = uuidv7();
    const id = fromHex(keyId);
    logger.debug(`getTemplateForKeyGen():uuid=${uuid} id=${keyId}`);
    const parameterSet = new SLHDSAVariant(keySize).getParameterSet();
    return {
      pubTemplate: {
        keyType: KeyType.SLH_DSA,
        label: `SLH-DSA-PUBLIC-${uuid}`,
        id,
        token: true,
        verify: true,
        parameterSet,
      },
      prvTemplate: {
        keyType: KeyType.SLH_DSA,
        label: `SLH-DSA-PRIVATE-${uuid}`,
        id,
        token: true,
        private: true,
        sensitive: true,
        sign: true,
      },
    };
  }
}
