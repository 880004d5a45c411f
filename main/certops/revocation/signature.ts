import { constants, createPublicKey, verify } from 'node:crypto';
import { ml_dsa44, ml_dsa65, ml_dsa87 } from '@noble/post-quantum/ml-dsa.js';
import {
  slh_dsa_sha2_128f,
  slh_dsa_sha2_128s,
  slh_dsa_sha2_192f,
  slh_dsa_sha2_192s,
  slh_dsa_sha2_256f,
  slh_dsa_sha2_256s,
  slh_dsa_shake_128f,
  slh_dsa_shake_128s,
  slh_dsa_shake_192f,
  slh_dsa_shake_192s,
  slh_dsa_shake_256f,
  slh_dsa_shake_256s,
} from '@noble/post-quantum/slh-dsa.js';
import type { Signer } from '@noble/post-quantum/utils.js';
import * as pkijs from 'pkijs';
import { EdwardsAlgorithms, SignatureAlgorithms } from '../../../common/algorithm-oids';
import { PQCAlgorithms } from '../../../common/pqc-algorithms';
import { getDigestAlgoByOid, getSignatureAlgoByOid } from '../../pki/signature-algorithms';

/** Signatures of authorities. The toolkit checks those alone that browsers know. */

const EDWARDS_ALGORITHMS: readonly string[] = Object.values(EdwardsAlgorithms).map(({ oid }) => oid);

const POST_QUANTUM_SCHEMES = new Map<string, Signer>([
  [PQCAlgorithms.MLDSA_44.oid, ml_dsa44],
  [PQCAlgorithms.MLDSA_65.oid, ml_dsa65],
  [PQCAlgorithms.MLDSA_87.oid, ml_dsa87],
  [PQCAlgorithms.SLHDSA_SHA2_128s.oid, slh_dsa_sha2_128s],
  [PQCAlgorithms.SLHDSA_SHA2_128f.oid, slh_dsa_sha2_128f],
  [PQCAlgorithms.SLHDSA_SHA2_192s.oid, slh_dsa_sha2_192s],
  [PQCAlgorithms.SLHDSA_SHA2_192f.oid, slh_dsa_sha2_192f],
  [PQCAlgorithms.SLHDSA_SHA2_256s.oid, slh_dsa_sha2_256s],
  [PQCAlgorithms.SLHDSA_SHA2_256f.oid, slh_dsa_sha2_256f],
  [PQCAlgorithms.SLHDSA_SHAKE_128s.oid, slh_dsa_shake_128s],
  [PQCAlgorithms.SLHDSA_SHAKE_128f.oid, slh_dsa_shake_128f],
  [PQCAlgorithms.SLHDSA_SHAKE_192s.oid, slh_dsa_shake_192s],
  [PQCAlgorithms.SLHDSA_SHAKE_192f.oid, slh_dsa_shake_192f],
  [PQCAlgorithms.SLHDSA_SHAKE_256s.oid, slh_dsa_shake_256s],
  [PQCAlgorithms.SLHDSA_SHAKE_256f.oid, slh_dsa_shake_256f],
]);

/** Throws for algorithms that are unknown, or broken. */
export function verifySignature(
  key: pkijs.PublicKeyInfo,
  algorithm: pkijs.AlgorithmIdentifier,
  data: Uint8Array,
  signature: Uint8Array,
): boolean {
  const { algorithmId } = algorithm;
  const scheme = POST_QUANTUM_SCHEMES.get(algorithmId);
  if (scheme) {
    const publicKey = new Uint8Array(key.subjectPublicKey.valueBlock.valueHexView);
    return key.algorithm.algorithmId === algorithmId && scheme.verify(signature, data, publicKey);
  }
  const publicKey = createPublicKey({
    key: Buffer.from(key.toSchema().toBER()),
    format: 'der',
    type: 'spki',
  });
  if (hasLongExponent(publicKey.asymmetricKeyDetails)) return false;
  if (EDWARDS_ALGORITHMS.includes(algorithmId)) return verify(null, data, publicKey, signature);
  if (algorithmId !== SignatureAlgorithms.RSASSAPSS.oid) {
    return verify(digestOf(getSignatureAlgoByOid(algorithmId)), data, publicKey, signature);
  }
  const { hashAlgorithm, saltLength } = new pkijs.RSASSAPSSParams({ schema: algorithm.algorithmParams });
  const padding = { padding: constants.RSA_PKCS1_PSS_PADDING, saltLength };
  const digest = digestOf(getDigestAlgoByOid(hashAlgorithm.algorithmId));
  return verify(digest, data, { key: publicKey, ...padding }, signature);
}

/** From names such as "sha256WithRsaEncryption", "ecdsaWithSha3_256" and "SHA1". Anybody can forge what rests on MD5. */
function digestOf(name: string): string {
  const [digest] = /sha(3_)?\d+/i.exec(name) ?? [];
  if (!digest) throw new Error(`No signature counts with ${name}`);
  return digest.toLowerCase().replace('_', '-');
}

/**
 * For any RSA signature a stranger can make a key of his own that verifies it, but its exponent is about as long as the
 * modulus. Those in use have 17 bits, and openssl itself takes no more than 64 for long keys.
 */
function hasLongExponent(details: { publicExponent?: bigint } | undefined): boolean {
  return (details?.publicExponent ?? 0n) >= 2n ** 64n;
}
