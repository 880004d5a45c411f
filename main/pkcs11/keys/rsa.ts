import { ObjectIdentifier, Sequence } from 'asn1js';
import { KeyType } from '../../../platform/cryptoki/constants';
import { Logger } from '../../core/logger';
import { getSignatureAlgoOidByName } from '../../pki/signature-algorithms';
import { newPair } from './new-pair';
import { isHashSkipped, SIGNING_DIGESTS } from './signing-digests';

const logger = Logger.getLogger('RSA');

/** PKCS#1 version 1.5 signatures and RSA key pairs. */
export class RSA {
  /** The mechanism that signs, or nothing for another format or an unknown algorithm. */
  static generateParam(signAlgo: string, format: string, options?: unknown): { name: string } | undefined {
    if (format.toUpperCase() !== 'RSASSA-PKCS1-V1_5') return undefined;
    const digest = SIGNING_DIGESTS.find((name) => `${name}WITHRSAENCRYPTION` === signAlgo.toUpperCase());
    if (!digest) {
      logger.error(`Error: Unknown signature algorithm = ${signAlgo}`);
      return undefined;
    }
    return { name: isHashSkipped(options) ? 'RSA_PKCS' : `${digest}_RSA_PKCS` };
  }

  /** The AlgorithmIdentifier of a request's signature. Certificate authorities accept it without NULL. */
  static toASN1(signAlgo: string): Sequence {
    return new Sequence({ value: [new ObjectIdentifier({ value: getSignatureAlgoOidByName(signAlgo) })] });
  }

  static getTemplateForKeyGen(keyId: string, keySize: number | string) {
    const { pub, prv } = newPair('RSA', KeyType.RSA, keyId, logger);
    const sizes = { modulusBits: Number(keySize), publicExponent: Uint8Array.of(1, 0, 1) };
    return {
      pubTemplate: { ...pub, token: true, encrypt: true, verify: true, ...sizes },
      prvTemplate: { ...prv, decrypt: true, sign: true },
    };
  }
}
