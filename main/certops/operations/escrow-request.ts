import { webcrypto } from 'node:crypto';
import * as pkijs from 'pkijs';
import type { CertProfileRecord } from '../../../common/cert-profile';
import type { CsrResult } from '../../../common/token-results';
import { toDer } from '../../pkcs11/keys/der';
import type { CertRequestInfo } from '../../token/csr/cert-request-info';
import { generateCertRequest } from '../../token/csr/pkcs10';

/** Handed to each call: the toolkit's global engine belongs to whoever is at work meanwhile. */
const engine = new pkijs.CryptoEngine({ name: 'node', crypto: webcrypto as Crypto });

const HASH = 'SHA-256';
const KEY_ALGORITHM = {
  name: 'RSASSA-PKCS1-v1_5',
  modulusLength: 2048,
  publicExponent: new Uint8Array([1, 0, 1]),
  hash: HASH,
};

/**
 * The request for a certificate whose key the web service makes and keeps. Its own key only signs it, and is gone
 * afterwards.
 */
export async function genCsrForEscrow(certRequestInfo?: CertRequestInfo): Promise<CsrResult> {
  const { publicKey, privateKey } = await engine.generateKey(KEY_ALGORITHM, true, ['sign', 'verify']);
  const spki = new Uint8Array(await engine.exportKey('spki', publicKey));
  const request = generateCertRequest(spki, certRequestInfo);
  await request.sign(privateKey, HASH, engine);
  const csr = Buffer.from(toDer(request.toSchema(true))).toString('base64');
  return (await request.verify(engine))
    ? { success: true, error: '', csr }
    : { success: false, error: 'Failed to verify CSR', csr: '' };
}

/**
 * The web service keeps the key for the company alone: the user gets it with the answer that issues the certificate, and
 * never again.
 */
export const comesOnce = ({ policy }: CertProfileRecord): boolean =>
  policy.keyEscrowed === true && !policy.hkwRecover?.enable;
