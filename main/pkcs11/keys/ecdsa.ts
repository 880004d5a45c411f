/*
 * Turns an algorithm name into the mechanism that signs with ECDSA, and a key size into the
 * templates of a new EC key pair. Both are lookups without state: the first answers undefined when
 * nothing matches, the second throws. The templates extend what newPair returns, so both halves
 * share one id and one UUID.
 */
import { ObjectIdentifier } from 'asn1js';
import { ECCNamedCurves } from '../../../common/algorithm-oids';
import { KeyType } from '../../../platform/cryptoki/constants';
import { Logger } from '../../core/logger';
import { toDer } from './der';
import { newPair } from './new-pair';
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
    // An unknown digest has ended the call by now, even for a caller that hashes itself.
    return { name: isHashSkipped(options) ? 'ECDSA' : `ECDSA_${digest}` };
  }

  /** `keySize` is a text: "256", "384" or "521". */
  static getTemplateForKeyGen(keyId: string, keySize: string) {
    const { pub, prv } = newPair('ECDSA', KeyType.EC, keyId, logger);
    const curve = CURVES.get(keySize);
    if (!curve) throw new Error(`Unsupported KeySize for ECDSA=${keySize}`);
    const paramsEC = toDer(new ObjectIdentifier({ value: curve.oid }));
    const usages = { verify: true, encrypt: true, wrap: true, derive: false };
    // Taking keyType out lets paramsEC stand right behind it, ahead of label and id.
    const { keyType, ...others } = pub;
    return {
      pubTemplate: { keyType, paramsEC, ...others, token: true, ...usages },
      prvTemplate: { ...prv, sign: true, decrypt: true, unwrap: true, derive: false },
    };
  }
}
