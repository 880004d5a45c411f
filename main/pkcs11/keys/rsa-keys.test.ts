/*
 * Checks both ways of building an RSA record, from token attributes and from a JSON web key,
 * against a key that Node generates and against fixed bytes.
 */
import { generateKeyPairSync } from 'node:crypto';
import { expect, it } from 'vitest';
import { exportNewKey } from '../../../companions/hvswkeystore/export-new-key';
import { checkedPublicKey } from '../../../testbed/harness/openssl-key';
import { RSAPrivateKey, RSAPublicKey } from './rsa-keys';

const { publicKey, privateKey } = generateKeyPairSync('rsa', { modulusLength: 1024 });
const jwk = exportNewKey(privateKey) as Record<string, string>;

it('a key read from token attributes is exported in a form that openssl accepts', () => {
  const number = (name: string) => Buffer.from(jwk[name]!, 'base64url');
  const key = RSAPrivateKey.fromP11Attribute({
    // Some tokens keep the sign byte of the DER INTEGER.
    modulus: Buffer.concat([Buffer.of(0), number('n')]),
    publicExponent: number('e'),
    privateExponent: number('d'),
    prime1: number('p'),
    prime2: number('q'),
    exp1: number('dp'),
    exp2: number('dq'),
    coefficient: number('qi'),
  });
  const spki = publicKey.export({ type: 'spki', format: 'der' });
  expect(checkedPublicKey(key.toPKCS8()).equals(spki)).toBe(true);
  const pkcs1 = privateKey.export({ type: 'pkcs1', format: 'der' });
  // The comparison is byte for byte, so the extra zero byte in front of the modulus must not show
  // up in the DER.
  expect(key.valueB64()).toBe(pkcs1.toString('base64'));
  // fromP11Attribute doesn't assign modulusBitLength, so its initial 0 remains.
  expect(key.getKeySize()).toBe(0);
});

// 0x0f and 255 more bytes are 512 hex digits, times 4 gives 2048, although the top byte has only
// four significant bits. The second case has 257 bytes and loses the zero byte; the third gives
// 510 * 4 = 2040.
it.each([
  { name: 'a full modulus', bytes: [0x0f, ...Array(255).fill(1)], bits: 2048 },
  { name: 'a modulus led by a zero byte', bytes: [0, 0x80, ...Array(255).fill(1)], bits: 2048 },
  { name: 'a shorter modulus', bytes: Array(255).fill(1), bits: 2040 },
])('counts $bits bits for $name', ({ bytes, bits }) => {
  const n = Buffer.from(bytes).toString('base64url');
  const key = RSAPublicKey.create({ n, e: 'AQAB' });
  expect(key.getKeySize()).toBe(bits);
  expect(key.modulus).toBe(Buffer.from(bytes).toString('hex'));
  expect(key.publicExponent).toBe('010001');
});
