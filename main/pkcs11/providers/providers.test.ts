/*
 * Runs the token's WebCrypto operations against node's own, once on the software key store and
 * once on SoftHSM. In the table-driven tests one side makes a key, `handOver` carries it across in
 * its export forms, and each side must then accept what the other made; after that the roles are
 * swapped. Agreement on secrets, wrapping, digests and AES-ECB have tests of their own. The tests
 * of one library share the `token` that `beforeAll` logs in.
 */
import { createCipheriv, createHash, createPrivateKey, webcrypto } from 'node:crypto';
import { beforeAll, describe, expect, it } from 'vitest';
import { makeToken, PIN, softHsm, softwareLibrary } from '../../../testbed/harness/tokens';
import type { SubtleCrypto as TokenSubtle } from '../subtle-crypto';

/**
 * 32 bytes, so it also serves as a raw HMAC key in the wrapping test and fits into one RSA-OAEP
 * block: with SHA-384 and a 2048-bit key there is room for 256 - 2 * 48 - 2 = 158 bytes.
 */
const DATA = Buffer.from('Whoever reads this holds the key');
/**
 * 16 bytes, one AES block, as CBC demands. GCM also gets a 12-byte cut of it, `IV.subarray(4)`, as
 * GCM treats an IV of 12 bytes differently from other lengths.
 */
const IV = new Uint8Array(16).fill(7);
/**
 * The exponent is big-endian: 1, 0, 1 is 65537.
 */
const RSA = { modulusLength: 2048, publicExponent: Uint8Array.of(1, 0, 1) };

const node = webcrypto.subtle as SubtleCrypto;

interface Row {
  key: Algorithm & Record<string, unknown>;
  /** What the operation takes beside the name. */
  use?: Record<string, unknown>;
}

/**
 * HMAC and RSA keys are bound to a hash, so it stands in `key`; ECDSA takes it with each
 * operation, so there it stands in `use`.
 */
const signatures: Row[] = [
  { key: { name: 'HMAC', hash: 'SHA-1' } },
  { key: { name: 'HMAC', hash: 'SHA-256', length: 256 } },
  { key: { name: 'HMAC', hash: 'SHA-512' } },
  { key: { name: 'RSASSA-PKCS1-v1_5', hash: 'SHA-256', ...RSA } },
  { key: { name: 'RSA-PSS', hash: 'SHA-384', ...RSA }, use: { saltLength: 48 } },
  { key: { name: 'ECDSA', namedCurve: 'P-256' }, use: { hash: 'SHA-256' } },
  { key: { name: 'ECDSA', namedCurve: 'P-384' }, use: { hash: 'SHA-1' } },
  { key: { name: 'ECDSA', namedCurve: 'P-521' }, use: { hash: 'SHA-512' } },
];

/**
 * The rows vary what is optional: GCM with and without additional data and a shortened tag, OAEP
 * with and without a label.
 */
const encryptions: Row[] = [
  { key: { name: 'AES-CBC', length: 128 }, use: { iv: IV } },
  { key: { name: 'AES-GCM', length: 192 }, use: { iv: IV.subarray(4) } },
  { key: { name: 'AES-GCM', length: 256 }, use: { iv: IV, additionalData: IV, tagLength: 96 } },
  { key: { name: 'RSA-OAEP', hash: 'SHA-1', ...RSA } },
  { key: { name: 'RSA-OAEP', hash: 'SHA-384', ...RSA }, use: { label: IV } },
];

/**
 * Looked up by `key.type`, so the names of the members must be those of WebCrypto's key types.
 */
const FORMS = { secret: ['raw', 'jwk'], private: ['pkcs8', 'jwk'], public: ['spki', 'jwk'] } as const;

/** Something to compare: the key inside a PKCS#8, as writers may leave its public half out. */
function readable(form: KeyFormat, data: JsonWebKey | ArrayBuffer): object {
  if (!(data instanceof ArrayBuffer)) return data;
  const bytes = Buffer.from(data);
  if (form !== 'pkcs8') return { bytes: bytes.toString('hex') };
  // Node works out the public half when it parses the key, so a PKCS#8 that has it and one that
  // doesn't give the same JSON web key.
  return createPrivateKey({ key: bytes, format: 'der', type: 'pkcs8' }).export({ format: 'jwk' });
}

/** Hands the key over in each of its forms. The other side must give the same form back. */
async function handOver({ privateKey, publicKey }: CryptoKeyPair, from: SubtleCrypto, to: SubtleCrypto) {
  const copy = async (key: CryptoKey, form: KeyFormat) => {
    // The cast to 'jwk' only picks an overload for the compiler; `form` decides at run time. The
    // private members are spread last, so that `key_ops` stays that of the private key.
    let data = (await from.exportKey(form as 'jwk', key)) as JsonWebKey;
    // A token's private EC key names no point, and node demands one.
    if (form === 'jwk') data = { ...(await from.exportKey('jwk', publicKey)), ...data };
    const algorithm = key.algorithm as EcKeyImportParams;
    // The algorithm of the exported key doubles as the import parameters, since it carries the
    // hash or curve. The copy must be extractable to be exported again on the next line.
    const imported = await to.importKey(form as 'jwk', data, algorithm, true, key.usages);
    const back = await to.exportKey(form as 'jwk', imported);
    // The form that comes back may say less than the one sent, but nothing different: each member
    // of `back` must be in `data`. A token's private EC key, for example, returns without its
    // point.
    expect(readable(form, data)).toMatchObject(readable(form, back));
    return imported;
  };
  const copies = (key: CryptoKey) => {
    // Copied, because the next line may add to the list and `FORMS` is shared by all tests.
    const forms: KeyFormat[] = [...FORMS[key.type]];
    // Only EC public keys have a raw form here, the bare point. It comes last, so the first copy
    // of a public key is the one that went through SPKI.
    if (key.type === 'public' && key.algorithm.name.startsWith('EC')) forms.push('raw');
    return Promise.all(forms.map((form) => copy(key, form)));
  };
  return { privateKeys: await copies(privateKey), publicKeys: await copies(publicKey) };
}

/** A secret key is both halves of its pair. */
async function generate(subtle: SubtleCrypto, algorithm: Algorithm, usages: KeyUsage[]) {
  const made = await subtle.generateKey(algorithm, true, usages);
  return 'publicKey' in made ? made : { privateKey: made, publicKey: made };
}

describe.each([
  { name: 'the software key store', load: softwareLibrary },
  { name: 'SoftHSM', load: softHsm },
])('the providers on $name', ({ load }) => {
  let token: TokenSubtle;

  beforeAll(async () => {
    const { crypto } = await makeToken(load());
    await crypto!.login(PIN);
    token = crypto!.subtle;
  });

  // A function, because the body of `describe` runs before `beforeAll` has set `token`.
  const directions = () => [[token as SubtleCrypto, node] as const, [node, token as SubtleCrypto] as const];

  it.each(signatures)(
    'exchange keys and signatures with node: $key.name $key.hash $key.namedCurve',
    async (row) => {
      const params = { ...row.use, name: row.key.name };
      for (const [maker, other] of directions()) {
        const pair = await generate(maker, row.key, ['sign', 'verify']);
        const { privateKeys, publicKeys } = await handOver(pair, maker, other);
        const signature = await maker.sign(params, pair.privateKey, DATA);
        for (const key of publicKeys) {
          expect(await other.verify(params, key, signature, DATA)).toBe(true);
          // The same signature over data that lacks its first byte must fail, or a `verify` that
          // accepts everything would pass.
          expect(await other.verify(params, key, signature, DATA.subarray(1))).toBe(false);
        }
        // Now the copied private key signs and the maker verifies. The signatures themselves can't
        // be compared, as PSS and ECDSA put random bytes into them.
        for (const key of privateKeys) {
          const answer = await other.sign(params, key, DATA);
          expect(await maker.verify(params, pair.publicKey, answer, DATA)).toBe(true);
        }
      }
    },
  );

  it.each(encryptions)('exchange keys and secrets with node: $key.name $key.length$key.hash', async (row) => {
    const params = { ...row.use, name: row.key.name };
    for (const [maker, other] of directions()) {
      const pair = await generate(maker, row.key, ['encrypt', 'decrypt']);
      const { privateKeys, publicKeys } = await handOver(pair, maker, other);
      const secret = await maker.encrypt(params, pair.publicKey, DATA);
      for (const key of privateKeys) {
        expect(Buffer.from(await other.decrypt(params, key, secret))).toEqual(DATA);
      }
      // The way back: the other side encrypts with the copied public key, and only the maker's
      // original can show that the copy was right.
      for (const key of publicKeys) {
        const answer = await other.encrypt(params, key, DATA);
        expect(Buffer.from(await maker.decrypt(params, pair.privateKey, answer))).toEqual(DATA);
      }
    }
  });

  /** A pair on either side, and the points that the other side has of them. */
  async function exchangePoints(namedCurve: string) {
    const algorithm = { name: 'ECDH', namedCurve };
    const ours = await generate(token, algorithm, ['deriveKey', 'deriveBits']);
    const theirs = await generate(node, algorithm, ['deriveKey', 'deriveBits']);
    // The token gets the point in three forms, SPKI, JWK and raw, and must derive the same secret
    // from each. Node needs only one, the first.
    const theirPoints = (await handOver(theirs, node, token)).publicKeys;
    const [ourPoint] = (await handOver(ours, token, node)).publicKeys;
    return {
      ourKey: ours.privateKey,
      theirKey: theirs.privateKey,
      forUs: theirPoints.map((point) => ({ name: 'ECDH', public: point })),
      forThem: { name: 'ECDH', public: ourPoint! },
    };
  }

  // A P-384 secret has 384 bits, so 256 tests the cut. One of P-521 fills 66 whole bytes, hence
  // 528 bits.
  it.each([
    { namedCurve: 'P-256', bits: 256 },
    { namedCurve: 'P-384', bits: 256 },
    { namedCurve: 'P-521', bits: 528 },
  ])('agree with node on a secret of $bits bits on $namedCurve', async ({ namedCurve, bits }) => {
    const { ourKey, theirKey, forUs, forThem } = await exchangePoints(namedCurve);
    const secret = await node.deriveBits(forThem, theirKey, bits);
    for (const params of forUs) {
      expect(await token.deriveBits(params, ourKey, bits)).toEqual(secret);
      // 1024 bits are more than any of these curves yields, and must be refused instead of filled
      // up.
      await expect(token.deriveBits(params, ourKey, 1024)).rejects.toThrow('length: The secret has');
    }
  });

  it('wrap keys for node under a key that both derive', async () => {
    const { ourKey, theirKey, forUs, forThem } = await exchangePoints('P-256');
    // The derived keys are not extractable, so they can't be compared directly. That both unwrap
    // the same bytes shows that they are equal.
    const [aes, usages] = [{ name: 'AES-CBC', length: 256 }, ['wrapKey', 'unwrapKey'] as KeyUsage[]];
    const ourWrapper = await token.deriveKey(forUs[0]!, ourKey, aes, false, usages);
    const theirWrapper = await node.deriveKey(forThem, theirKey, aes, false, usages);
    const [cbc, hmac] = [
      { name: 'AES-CBC', iv: IV },
      { name: 'HMAC', hash: 'SHA-256' },
    ];
    const key = await token.importKey('raw', DATA, hmac, true, ['sign']);
    const wrapped = await token.wrapKey('raw', key, ourWrapper, cbc);
    for (const [subtle, wrapper] of [
      [node, theirWrapper],
      [token, ourWrapper],
    ] as const) {
      const copy = await subtle.unwrapKey('raw', wrapped, wrapper, cbc, hmac, true, ['sign']);
      expect(Buffer.from(await subtle.exportKey('raw', copy))).toEqual(DATA);
    }
  });

  it.each(['SHA-1', 'SHA-256', 'SHA-384', 'SHA-512'])('digest with %s', async (name) => {
    const expected = createHash(name).update(DATA).digest();
    expect(Buffer.from(await token.digest(name, DATA))).toEqual(expected);
  });

  // PKCS#7 padding adds 1 to 16 bytes, so these lengths give 16, 32 and 48: empty data, a full
  // block that still gets a whole block of padding, and a partial one.
  it.each([0, 16, 33])('pad %i bytes for AES-ECB', async (length) => {
    const key = await token.generateKey({ name: 'AES-ECB', length: 256 } as Algorithm, true, [
      'encrypt',
      'decrypt',
    ]);
    const data = Buffer.alloc(length, 3);
    // WebCrypto has no ECB, so the partner here is node's cipher, which pads by default and takes
    // null for the missing IV.
    const cipher = createCipheriv('aes-256-ecb', Buffer.from(await token.exportKey('raw', key)), null);
    const secret = await token.encrypt('AES-ECB', key, data);
    expect(Buffer.from(secret)).toEqual(Buffer.concat([cipher.update(data), cipher.final()]));
    expect(Buffer.from(await token.decrypt('AES-ECB', key, secret))).toEqual(data);
  });
});
