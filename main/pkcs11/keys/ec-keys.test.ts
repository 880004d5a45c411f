/*
 * Checks the EC key classes against keys that Node generates, then feeds the point and signature
 * codecs handmade bytes. In the round trip a key goes from JWK to point, on to token attributes
 * and out as PKCS#8, whose public key must equal the one it began with. The remaining cases fix
 * the edges: dropped zeros, unknown curves and malformed points.
 */
import { createPrivateKey, generateKeyPairSync } from 'node:crypto';
import { describe, expect, it } from 'vitest';
import { exportNewKey } from '../../../companions/hvswkeystore/export-new-key';
import { checkedPublicKey } from '../../../testbed/harness/openssl-key';
import { fromHex as bytes, toHex as hex } from './der';
import { ECCurve } from './ec-curve';
import { ECPrivateKey, ECPublicKey } from './ec-keys';
import { ECPoint } from './ec-point';
import { ECSignature } from './ec-signature';
import { Key } from './key';

/**
 * `size` is in bits: 521 is no multiple of 8, so a P-521 coordinate fills 66 bytes with seven bits
 * to spare.
 */
const CURVES = [
  { name: 'P-256', params: '06082a8648ce3d030107', size: 256 },
  { name: 'P-384', params: '06052b81040022', size: 384 },
  { name: 'P-521', params: '06052b81040023', size: 521 },
];

describe.each(CURVES)('a $name key', ({ name, params, size }) => {
  const { publicKey, privateKey } = generateKeyPairSync('ec', { namedCurve: name });
  const spki = publicKey.export({ type: 'spki', format: 'der' });
  const jwk = exportNewKey(privateKey) as { crv: string; x: string; y: string; d: string };
  const point = ECPublicKey.create(jwk);

  it('has the size of its curve and the point that certificates carry', () => {
    expect(point.getKeySize()).toBe(size);
    expect(hex(spki)).toContain(point.value());
    const again = ECPoint.createFromRaw(bytes(point.octedValue()));
    expect(again).toMatchObject({ x: point.x, y: point.y });
  });

  it('read from token attributes is exported in a form that openssl accepts', () => {
    const value = Buffer.from(jwk.d, 'base64url');
    const key = ECPrivateKey.fromP11Attribute({
      paramsECDSA: bytes(params),
      pointEC: bytes(point.octedValue()),
      value,
    });
    expect(hex(checkedPublicKey(key.toPKCS8()))).toBe(hex(spki));
    // The point may be absent, since the curve and the scalar determine it.
    const withoutPoint = ECPrivateKey.fromP11Attribute({ paramsECDSA: bytes(params), value });
    expect(hex(checkedPublicKey(withoutPoint.toPKCS8()))).toBe(hex(spki));
  });
});

it('writes a private scalar in full length although the token dropped its leading zeros', () => {
  const key = ECPrivateKey.fromP11Attribute({
    paramsECDSA: bytes('06082a8648ce3d030107'),
    value: bytes('07'),
  });
  const der = Buffer.from(key.toPKCS8(), 'base64');
  // 0x20 is a length of 32, so the single byte 07 must come out behind 31 zero bytes.
  expect(hex(der)).toContain(`0420${'00'.repeat(31)}07`);
  expect(createPrivateKey({ key: der, type: 'pkcs8', format: 'der' }).asymmetricKeyType).toBe('ec');
});

it('keeps a point on a curve whose size it does not know', () => {
  const [x, y] = [Buffer.alloc(48, 1), Buffer.alloc(48, 2)].map((number) => number.toString('base64'));
  const key = ECPublicKey.create({ crv: 'brainpoolP384r1', x: x!, y: y! });
  expect(key.getKeySize()).toBe(0);
  expect(key.value()).toBe(`04${'01'.repeat(48)}${'02'.repeat(48)}`);
});

it('refuses to export a key on a curve that the program does not use', () => {
  // This curve has a name but no OID to write, so reading succeeds and the export throws.
  const key = ECPrivateKey.fromP11Attribute({ paramsECDSA: bytes('06052b8104000a'), value: bytes('07') });
  expect(key.crv).toBe('K-256');
  expect(() => key.toPKCS8()).toThrow('Unsupported curve: K-256');
  expect(ECCurve.create('K-256').oid).toBe('');
  expect(ECCurve.getNameByOID('1.2.3')).toBe('UNKNOWN');
});

// Length 0x85 is 133, one format byte and two coordinates of 66, and takes the prefix 81 because
// it exceeds 127. The bare point is the deceptive one: its 04 mark reads as an OCTET STRING tag
// and its first x byte, 0x20, as a length of 32, though 63 bytes follow.
it.each([
  { name: 'a P-521 point with a long length', raw: `04818504${'11'.repeat(66)}${'22'.repeat(66)}`, size: 66 },
  { name: 'an element that is no OCTET STRING', raw: '034104', size: 0 },
  { name: 'a point shorter than its length says', raw: `04410401`, size: 0 },
  { name: 'an empty OCTET STRING', raw: '0400', size: 0 },
  { name: 'a bare point', raw: `0420${'11'.repeat(31)}${'22'.repeat(32)}`, size: 0 },
  { name: 'a compressed point', raw: `042102${'11'.repeat(32)}`, size: 0 },
])('takes $size-byte coordinates from $name', ({ raw, size }) => {
  const point = ECPoint.createFromRaw(bytes(raw));
  expect([point.x, point.y]).toEqual(['11'.repeat(size), '22'.repeat(size)]);
});

it.each([
  { name: 'a set top bit', r: '80', der: '02020080' },
  { name: 'a needless leading zero', r: '007f', der: '02017f' },
  { name: 'a leading zero that keeps the sign', r: '0080', der: '02020080' },
])('encodes a signature half with $name', ({ r, der }) => {
  // The raw form has halves of equal width, so s = 1 is padded to the digits of r: '007f' gives
  // 007f0001.
  const signature = ECSignature.toASN1(bytes(r + '01'.padStart(r.length, '0')));
  // The first four hex digits are the tag and length of the outer SEQUENCE; r follows, then s as
  // 020101.
  expect(hex(signature).slice(4)).toBe(`${der}020101`);
});

it('cuts the kind off the id of a key on a token', () => {
  const entry = {
    type: 'private',
    algorithm: { name: 'ECDSA' },
    extractable: true,
    usages: ['sign'],
    key: {},
  };
  expect(Key.parse(3, 'private-0a-beef', 'HVSWKS', entry)).toMatchObject({
    index: 3,
    guid: '0a-beef',
    mid: 'beef',
    usages: ['sign'],
  });
});
