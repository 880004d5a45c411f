import { ObjectIdentifier } from 'asn1js';
import { v7 as uuidv7 } from 'uuid';
import { ECCNamedCurves } from '../../../common/algorithm-oids';
import { KeyType } from '../../../platform/cryptoki/constants';
import { Logger } from '../../core/logger';
import { fromHex, toDer } from './der';
import { isHashSkipped, SIGNING_DIGESTS } from './signing-digests';

const logger = Logger.getLogger('ECDSA');

const CURVES = new Map([
  ['256', ECCNamedCurves.secp256r1],
  ['384', ECCNamedCurves.secp384r1],
  ['521', ECCNamedCurves.secp521r1],
]);

/** ECDSA signatures and EC key pairs. */
export class ECDSA {
  /** The mechanism that signs, or nothing for another format or an unknown algorithm. */
  static generateParam(signAlgo: string, format: string, options?: unknown): { name: string } | undefined {
    if (format.toUpperCase() !== 'ECDSA') return undefined;
    const digest = SIGNING_DIGESTS.find((name) => `ECDSAWITH${name}` === signAlgo.toUpperCase());
    if (!digest) return undefined;
    return { name: isHashSkipped(options) ? 'ECDSA' : `ECDSA_${digest}` };
  }

  /** `keySize` is a text: "256", "384" or "521". */
  static getTemplateForKeyGen(keyId: string, keySize: string) {
    const uuid = uuidv7();
    const id = fromHex(keyId);
    logger.debug(`getTemplateForKeyGen():uuid=${uuid} id=${keyId}`);
    const curve = CURVES.get(keySize);
    if (!curve) throw new Error(`Unsupported KeySize for ECDSA=${keySize}`);
    return {
      pubTemplate: {
        keyType: KeyType.EC,
        paramsEC: toDer(new ObjectIdentifier({ value: curve.oid })),
        label: `ECDSA-PUBLIC-${uuid}`,
        id,
        token: true,
        verify: true,
        encrypt: true,
        wrap: true,
        derive: false,
      },
      prvTemplate: {
        keyType: KeyType.EC,
        label: `ECDSA-PRIVATE-${uuid}`,
        id,
        token: true,
        private: true,
        sensitive: true,
        sign: true,
        decrypt: true,
        unwrap: true,
        derive: false,
      },
    };
  }
}
