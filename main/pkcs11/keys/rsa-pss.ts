/*
 * Chooses the RSASSA-PSS mechanism for signing and describes the same choice in ASN.1. The
 * parameters made by generateParam carry digest, mask function and salt length, and toASN1 reads
 * the digest and salt length back from them, so what a request states agrees with how it is
 * signed.
 */
import { type BaseBlock, Integer, Null, ObjectIdentifier, Sequence } from 'asn1js';
import { DigestAlgorithms, SignatureAlgorithms } from '../../../common/algorithm-oids';
import { MechanismEnum, RsaMgf } from '../../../platform/cryptoki/constants';
import { Logger } from '../../core/logger';
import { RsaPssParams } from '../params';
import { tagged } from './der';
import { DIGESTS, isHashSkipped, SIGNING_DIGESTS, type SigningDigest } from './signing-digests';

const logger = Logger.getLogger('RSAPSS');

const MGF1_OID = '1.2.840.113549.1.1.8';

/** The length of the digest, but for SHA3-224: its signatures have always had 20 bytes. */
const SALT_LENGTHS: Record<SigningDigest, number> = {
  SHA1: 20,
  SHA256: 32,
  SHA384: 48,
  SHA512: 64,
  SHA3_224: 20,
  SHA3_256: 32,
  SHA3_384: 48,
  SHA3_512: 64,
};

/** RSASSA-PSS signatures. */
export class RSAPSS {
  static generateParam(
    signAlgo: string,
    format: string,
    options?: unknown,
  ): { name: string; params: RsaPssParams } | undefined {
    if (format.toUpperCase() !== 'RSASSA-PSS') return undefined;
    // "SHA256withRSASSAPSS" finds SHA256, which leads to SHA256_RSA_PKCS_PSS with a salt of 32
    // bytes. Case doesn't matter.
    const digest = SIGNING_DIGESTS.find((name) => `${name}WITHRSASSAPSS` === signAlgo.toUpperCase());
    if (!digest) {
      logger.error(`Error: Unknown signature algorithm = ${signAlgo}`);
      return undefined;
    }
    // Data hashed by the caller takes the mechanism without a digest in its name. The parameters
    // still name the digest, because the padding depends on it.
    return {
      name: isHashSkipped(options) ? 'RSA_PKCS_PSS' : `${digest}_RSA_PKCS_PSS`,
      params: new RsaPssParams(MechanismEnum[digest], RsaMgf[`MGF1_${digest}`], SALT_LENGTHS[digest]),
    };
  }

  /** The AlgorithmIdentifier of a request's signature, defaults written out. */
  static toASN1(params: RsaPssParams): Sequence {
    const digest = DIGESTS.find((name) => MechanismEnum[name] === params.hashAlgorithm);
    if (!digest) throw new Error(`RSAPSS.toASN1(): Unknown hashAlgo=${params.hashAlgorithm}`);
    // A function, so that the two places below get separate ASN.1 objects: the digest of the
    // message and the digest inside MGF1.
    const hash = () => algorithm(DigestAlgorithms[digest].oid, new Null());
    return algorithm(
      SignatureAlgorithms.RSASSAPSS.oid,
      new Sequence({
        value: [
          tagged(0, hash()),
          tagged(1, algorithm(MGF1_OID, hash())),
          tagged(2, new Integer({ value: params.saltLength })),
        ],
      }),
    );
  }
}

function algorithm(oid: string, parameters: BaseBlock): Sequence {
  return new Sequence({ value: [new ObjectIdentifier({ value: oid }), parameters] });
}
