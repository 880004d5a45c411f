import { createPrivateKey, X509Certificate } from 'node:crypto';
import { ml_dsa44, ml_dsa65, ml_dsa87 } from '@noble/post-quantum/ml-dsa.js';
import { KeyTypeStr } from '../../../common/enums';
import { isPostQuantum } from '../../../common/key-family';
import type { Certificate } from '../../pki/certificate';
import { type Pkcs8Key, parseMLDSAKey, parseSLHDSAKey } from './pkcs8-key';

/** Whether the certificate was issued for the key. Throws for a malformed key. */
export function isKeyOf(key: Pkcs8Key, { keyType, pem, subjectPublicKeyInfo }: Certificate): boolean {
  if (key.keyType !== keyType) return false;
  if (isPostQuantum(keyType)) {
    const publicKey = keyType === KeyTypeStr.ML_DSA ? mlDsaPublicKey(key) : slhDsaPublicKey(key);
    return Buffer.from(subjectPublicKeyInfo, 'base64').subarray(-publicKey.length).equals(publicKey);
  }
  const privateKey = createPrivateKey({ key: Buffer.from(key.der), format: 'der', type: 'pkcs8' });
  return new X509Certificate(Buffer.from(pem, 'base64')).checkPrivateKey(privateKey);
}

const ML_DSA = new Map([
  ['ML-DSA-44', ml_dsa44],
  ['ML-DSA-65', ml_dsa65],
  ['ML-DSA-87', ml_dsa87],
]);

function mlDsaPublicKey(key: Pkcs8Key): Uint8Array {
  const privateKey = parseMLDSAKey(key);
  const scheme = ML_DSA.get(privateKey.variant.name)!;
  const seed = privateKey.getSeed();
  return seed ? scheme.keygen(seed).publicKey : scheme.getPublicKey(privateKey.getPrivateKeyValue());
}

/** FIPS 205: a private key ends with its public key. */
function slhDsaPublicKey(key: Pkcs8Key): Uint8Array {
  const privateKey = parseSLHDSAKey(key);
  return privateKey.getPrivateKeyValue().subarray(-privateKey.variant.getKeySize());
}
