/*
 * Maps names and OIDs of signature algorithms to a family and a digest, and checks signatures with
 * them. The algorithm of the key decides who verifies: the noble library for post-quantum keys,
 * Node's crypto for the others. An undefined scheme is an ordinary result, which a post-quantum
 * key needs and a classical key fails on.
 */
import { constants, createPublicKey, verify } from 'node:crypto';
import * as mlDsa from '@noble/post-quantum/ml-dsa.js';
import * as slhDsa from '@noble/post-quantum/slh-dsa.js';
import * as pkijs from 'pkijs';
import { DigestAlgorithms, SignatureAlgorithms } from '../../../common/algorithm-oids';
import { PQCAlgorithms } from '../../../common/pqc-algorithms';

/** A classical signature algorithm, read from its name: "sha256WithRSASSAPSS", "ecdsaWithSha384". */
export interface SignatureScheme {
  family: 'RSA' | 'RSASSA-PSS' | 'ECDSA';
  /** As in "sha256" or "sha3_256". */
  digest: string;
}

export function parseSignatureName(name: string): SignatureScheme | undefined {
  // "sha384WithRSAEncryption" gives the family RSA and the digest "sha384", in whatever case it is
  // written. A name such as "id-ml-dsa-65" fits neither pattern and gives undefined.
  const [, rsaDigest, padding] = /^(sha\w+?)with(rsaencryption|rsassapss)$/.exec(name.toLowerCase()) ?? [];
  if (rsaDigest) return { family: padding === 'rsassapss' ? 'RSASSA-PSS' : 'RSA', digest: rsaDigest };
  const [, digest] = /^ecdsawith(sha\w+)$/.exec(name.toLowerCase()) ?? [];
  return digest ? { family: 'ECDSA', digest } : undefined;
}

/** The scheme that a signed structure names; none for post-quantum signatures. */
export function schemeOf(algorithm: pkijs.AlgorithmIdentifier): SignatureScheme | undefined {
  // The OID of RSASSA-PSS doesn't say which digest is used; that stands in its parameters.
  if (algorithm.algorithmId === SignatureAlgorithms.RSASSAPSS.oid) {
    const { hashAlgorithm } = new pkijs.RSASSAPSSParams({ schema: algorithm.algorithmParams });
    return { family: 'RSASSA-PSS', digest: memberOf(DigestAlgorithms, hashAlgorithm.algorithmId) };
  }
  return parseSignatureName(memberOf(SignatureAlgorithms, algorithm.algorithmId));
}

function memberOf(table: Record<string, { oid: string }>, wanted: string): string {
  return (
    Object.entries(table)
      .find(([, { oid }]) => oid === wanted)?.[0]
      .toLowerCase() ?? ''
  );
}

/** Whether the key made the signature. ECDSA signatures come as DER; post-quantum keys need no scheme. */
export function isSignedBy(
  key: pkijs.PublicKeyInfo,
  scheme: SignatureScheme | undefined,
  data: Uint8Array,
  signature: Uint8Array,
): boolean {
  const postQuantum = findPostQuantumSigner(key.algorithm.algorithmId);
  if (postQuantum) {
    const publicKey = new Uint8Array(key.subjectPublicKey.valueBlock.valueHexView);
    // A classical scheme named for a post-quantum key contradicts the key, so the answer is false
    // without verifying.
    return !scheme && postQuantum.verify(signature, data, publicKey);
  }
  const publicKey = createPublicKey({
    key: Buffer.from(key.toSchema().toBER()),
    format: 'der',
    type: 'spki',
  });
  // The kind of key must fit the family, so an ECDSA name beside an RSA key gives false and never
  // reaches verify.
  if (!scheme || publicKey.asymmetricKeyType !== (scheme.family === 'ECDSA' ? 'ec' : 'rsa')) return false;
  const padding = scheme.family === 'RSASSA-PSS' ? { padding: constants.RSA_PKCS1_PSS_PADDING } : {};
  // OpenSSL writes "sha3-256" where the scheme has "sha3_256".
  return verify(scheme.digest.replace('_', '-'), data, { key: publicKey, ...padding }, signature);
}

/**
 * Exports without a verify member are left out. Names lose their underscores, "ml_dsa44" becoming
 * "mldsa44", and findPostQuantumSigner brings "id-ml-dsa-44" to the same form; both sides must
 * change together.
 */
const signers = new Map(
  Object.entries({ ...mlDsa, ...slhDsa }).flatMap(([name, signer]) =>
    'verify' in signer ? [[name.replaceAll('_', ''), signer] as const] : [],
  ),
);

/** The scheme of a parameter set: "id-ml-dsa-44" is `ml_dsa44`. */
export function findPostQuantumSigner(oid: string) {
  const name = PQCAlgorithms.oidNameMap.get(oid)?.replace(/^id-/, '').replaceAll('-', '');
  return name === undefined ? undefined : signers.get(name);
}
