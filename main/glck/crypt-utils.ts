import * as crypto from 'node:crypto';
import { promisify } from 'node:util';
import * as pkijs from 'pkijs';
import { KeyTypeStr } from '../../common/enums';
import { Misc } from '../core/misc';
import { toHex } from '../pkcs11/keys/der';
import { RSAPrivateKey } from '../pkcs11/keys/rsa-keys';
import type { Certificate } from '../pki/certificate';

const generateKeyPair = promisify(crypto.generateKeyPair);

const CARRIER_FIELDS = ['prime1', 'prime2', 'exponent1', 'exponent2', 'coefficient'] as const;

/** Keeps the zero bytes behind it, and the number positive. */
const LEAD_BYTE = 0x1f;

/** Base64 of the PKCS#8 of an RSA key that carries the stream in place of its primes. It works for nothing else. */
export async function bulkStreamToRsaKey(stream: Uint8Array): Promise<string> {
  const { privateKey } = await generateKeyPair('rsa', { modulusLength: 1024 });
  const { n, e, d } = privateKey.export({ format: 'jwk' });
  const [modulus, publicExponent, privateExponent] = [n, e, d].map((text) =>
    Buffer.from(text!, 'base64url').toString('hex'),
  );
  const size = Math.ceil(stream.length / CARRIER_FIELDS.length);
  const pieces = CARRIER_FIELDS.map((field, i) => [
    field,
    toHex(Uint8Array.of(LEAD_BYTE, ...stream.subarray(i * size, (i + 1) * size))),
  ]);
  return Object.assign(new RSAPrivateKey(), {
    modulus,
    publicExponent,
    privateExponent,
    ...Object.fromEntries(pieces),
  }).toPKCS8();
}

export function rsaKeyToBulkStream(pkcs8: string): Buffer {
  const { parsedKey } = pkijs.PrivateKeyInfo.fromBER(Misc.base64ToUint8Array(pkcs8));
  if (!(parsedKey instanceof pkijs.RSAPrivateKey)) throw new Error('Not an RSA private key');
  return Buffer.concat(CARRIER_FIELDS.map((field) => parsedKey[field]!.valueBlock.valueHexView.subarray(1)));
}

/** Base64 of the PKCS#8 of a new key like the certificate's. */
export async function generateFakePrivateKey({
  keyType,
  subjectPublicKeyInfo,
}: Certificate): Promise<string> {
  if (keyType !== KeyTypeStr.RSA && keyType !== KeyTypeStr.ECDSA) {
    throw new Error('generateFakePrivateKey(): Unknown Key Type!!');
  }
  const key = Buffer.from(subjectPublicKeyInfo, 'base64');
  const details = crypto.createPublicKey({ key, format: 'der', type: 'spki' }).asymmetricKeyDetails;
  const { modulusLength = 0, namedCurve = '' } = details ?? {};
  const { privateKey } = await (keyType === KeyTypeStr.RSA
    ? generateKeyPair('rsa', { modulusLength })
    : generateKeyPair('ec', { namedCurve }));
  return privateKey.export({ format: 'der', type: 'pkcs8' }).toString('base64');
}
