/*
 * Gives an existing authority a fresh ML-DSA-65 key pair, held only in memory. Its certificates
 * are read, signed anew and written back as PEM, and the returned function does the same signing
 * to each revocation list. Key and algorithm stay in that closure, so the certificates and lists
 * of one call belong to one key.
 */
import { writeFileSync } from 'node:fs';
import { ml_dsa65 } from '@noble/post-quantum/ml-dsa.js';
import * as asn1js from 'asn1js';
import * as pkijs from 'pkijs';
import { PQCAlgorithms } from '../../common/pqc-algorithms';
import { toPem } from '../world/authority/containers';
import type { OpensslAuthority } from './openssl-authority';

type Signed = pkijs.Certificate | pkijs.CertificateRevocationList;

/**
 * Gives an authority an ML-DSA key, which openssl can't use here: its own certificate and those of `issued` are signed
 * anew. Its revocation lists have to pass through what this gives.
 */
export function makePostQuantum(authority: OpensslAuthority, issued: string[]): (list: Buffer) => Buffer {
  const { publicKey, secretKey } = ml_dsa65.keygen();
  const algorithm = new pkijs.AlgorithmIdentifier({ algorithmId: PQCAlgorithms.MLDSA_65.oid });
  const sign = (signed: Signed): Buffer => {
    // Both fields are set before encoding: this one lies inside the signed bytes, and the outer
    // one has to match it.
    signed.signature = algorithm;
    signed.signatureAlgorithm = algorithm;
    // With true, pkijs encodes the fields as they are now instead of reusing the parsed bytes. The
    // first element is the part that gets signed.
    const [content] = signed.toSchema(true).valueBlock.value;
    const signature = ml_dsa65.sign(new Uint8Array(content.toBER()), secretKey);
    signed.signatureValue = new asn1js.BitString({ valueHex: signature });
    return Buffer.from(signed.toSchema(true).toBER());
  };
  for (const name of ['ca', ...issued]) {
    const certificate = pkijs.Certificate.fromBER(new Uint8Array(authority.read(name)));
    // The other certificates keep their own public keys; for them only the signature changes.
    if (name === 'ca') {
      const subjectPublicKey = new asn1js.BitString({ valueHex: publicKey });
      certificate.subjectPublicKeyInfo = new pkijs.PublicKeyInfo({ algorithm, subjectPublicKey });
    }
    writeFileSync(authority.path(`${name}.pem`), toPem('CERTIFICATE', sign(certificate)));
  }
  return (list) => sign(pkijs.CertificateRevocationList.fromBER(new Uint8Array(list)));
}
