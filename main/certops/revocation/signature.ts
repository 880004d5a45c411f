import { constants, createPublicKey, verify } from 'node:crypto';
import * as mlDsa from '@noble/post-quantum/ml-dsa.js';
import * as slhDsa from '@noble/post-quantum/slh-dsa.js';
import * as pkijs from 'pkijs';
import { SignatureAlgorithms } from '../../../common/algorithm-oids';
import { PQCAlgorithms } from '../../../common/pqc-algorithms';
import { getDigestAlgoByOid, getSignatureAlgoByOid } from '../../pki/signature-algorithms';

/** Signatures of authorities. The toolkit checks those alone that browsers know. */

/** RFC 8410. They have no digest to choose. */
const EDWARDS_CURVES = ['1.3.101.112', '1.3.101.113'];

/** Throws for algorithms that are unknown, or broken. */
export function verifySignature(
  key: pkijs.PublicKeyInfo,
  algorithm: pkijs.AlgorithmIdentifier,
  data: Uint8Array,
  signature: Uint8Array,
): boolean {
  const { algorithmId } = algorithm;
  const scheme = findPostQuantumScheme(algorithmId);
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
  if (EDWARDS_CURVES.includes(algorithmId)) return verify(null, data, publicKey, signature);
  if (algorithmId !== SignatureAlgorithms.RSASSAPSS.oid) {
    return verify(digestOf(getSignatureAlgoByOid(algorithmId)), data, publicKey, signature);
  }
  const { hashAlgorithm, saltLength } = new pkijs.RSASSAPSSParams({ schema: algorithm.algorithmParams });
  const padding = { padding: constants.RSA_PKCS1_PSS_PADDING, saltLength };
  const digest = digestOf(getDigestAlgoByOid(hashAlgorithm.algorithmId));
  return verify(digest, data, { key: publicKey, ...padding }, signature);
}

const SCHEMES = new Map(
  Object.entries({ ...mlDsa, ...slhDsa }).flatMap(([name, scheme]) =>
    'verify' in scheme ? [[name.replaceAll('_', ''), scheme] as const] : [],
  ),
);

/** That of "id-ml-dsa-44" is `ml_dsa44`. */
function findPostQuantumScheme(oid: string) {
  const name = PQCAlgorithms.oidNameMap.get(oid)?.replace(/^id-/, '').replaceAll('-', '');
  return name === undefined ? undefined : SCHEMES.get(name);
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
