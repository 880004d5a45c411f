/**
 * RC2 in CBC mode (RFC 2268). Old PKCS#12 files protect their certificates with its 40-bit form, which the
 * platform's cryptography library no longer has.
 */

const PI_TABLE = Buffer.from(
  'd978f9c419ddb5ed28e9fd794aa0d89dc67e37832b76538e624c6488448bfba2' +
    '179a59f587b34f1361456d8d09817d32bd8f40eb86b77b0bf09521225c6b4e82' +
    '54d66593ce60b21c7356c014a78cf1dc1275ca1f3bbee4d1423dd430a33cb626' +
    '6fbf0eda4669075727f21d9bbc944303f811c7f690ef3ee706c3d52fc8661ed7' +
    '08e8eade8052eef784aa72ac354d6a2a961ad2715a1549744b9fd05e0418a4ec' +
    'c2e0416e0f51cbcc2491af50a1f47039997c3a8523b8b47afc02365b25559731' +
    '2d5dfa98e38a92ae05df2910676cbac9d300e6cfe19ea82c6316013f58e289a9' +
    '0d38341bab33ffb0bb480c5fb9b1cd2ec5f3db47e5a59c770aa62068fe7fc1ad',
  'hex',
);

const BLOCK = 8;
const ROTATIONS = [1, 2, 3, 5];
/** A mashing round follows these mixing rounds. */
const MASH_AFTER = [4, 10];

/**
 * The four 16-bit words of a block, changed in place by the rounds.
 */
type Words = [number, number, number, number];

/** With PKCS#5 padding. The effective key length is that of the key. */
export function encryptRc2Cbc(key: Uint8Array, iv: Uint8Array, message: Uint8Array): Uint8Array {
  const schedule = expandKey(key);
  // Between 1 and 8, never 0: 7 bytes get one more, while 0 or 8 bytes get a whole block, so that
  // decryption always finds padding to remove.
  const padding = BLOCK - (message.length % BLOCK);
  const padded = Buffer.concat([message, Buffer.alloc(padding, padding)]);
  let previous = iv;
  for (let start = 0; start < padded.length; start += BLOCK) {
    const block = padded.subarray(start, start + BLOCK);
    // `block` is a view into `padded`, so each step overwrites the copy and leaves the caller's
    // message alone. Afterwards `previous` holds encrypted bytes, as the chaining needs.
    xor(block, previous);
    transform(block, (words) => encryptWords(words, schedule));
    previous = block;
  }
  return padded;
}

export function decryptRc2Cbc(key: Uint8Array, iv: Uint8Array, message: Uint8Array): Uint8Array {
  const schedule = expandKey(key);
  // Works on a copy because each block is chained with the encrypted block before it, which must
  // still be intact in `message`.
  const plain = Buffer.from(message);
  for (let start = 0; start + BLOCK <= plain.length; start += BLOCK) {
    const block = plain.subarray(start, start + BLOCK);
    transform(block, (words) => decryptWords(words, schedule));
    xor(block, start === 0 ? iv : message.subarray(start - BLOCK, start));
  }
  // An empty message gives 0 here and fails the range test below.
  const padding = plain.at(-1) ?? 0;
  const isPadded =
    padding >= 1 && padding <= BLOCK && plain.subarray(-padding).every((byte) => byte === padding);
  if (plain.length % BLOCK !== 0 || !isPadded) {
    // The code that the platform's ciphers give: callers read a wrong password from it.
    throw Object.assign(new Error('bad decrypt'), { code: 'ERR_OSSL_BAD_DECRYPT' });
  }
  return plain.subarray(0, -padding);
}

/**
 * Stretches a key of 1 to 128 bytes to 128 bytes, then pairs them, low byte first, into 64 words.
 * With 5 bytes, the first loop fills 5 to 127, byte 123 is replaced, and the last loop rewrites
 * 122 down to 0 from bytes already replaced, so its direction matters.
 */
function expandKey(key: Uint8Array): number[] {
  const bytes = [...key];
  const length = key.length;
  for (let i = length; i < 128; i++) bytes.push(PI_TABLE[(bytes[i - 1]! + bytes[i - length]!) & 0xff]!);
  bytes[128 - length] = PI_TABLE[bytes[128 - length]!]!;
  for (let i = 127 - length; i >= 0; i--) bytes[i] = PI_TABLE[bytes[i + 1]! ^ bytes[i + length]!]!;
  return Array.from({ length: 64 }, (_, i) => bytes[2 * i]! | (bytes[2 * i + 1]! << 8));
}

/**
 * Sixteen rounds use four key words each, 64 in all. Within a round each word is mixed with the
 * new values of the words before it.
 */
function encryptWords(r: Words, key: number[]): void {
  for (let round = 0; round < 16; round++) {
    for (let i = 0; i < 4; i++) {
      const mixed = (r[i]! + key[4 * round + i]! + choose(r, i)) & 0xffff;
      r[i] = rotateLeft(mixed, ROTATIONS[i]!);
    }
    if (MASH_AFTER.includes(round)) {
      for (let i = 0; i < 4; i++) r[i] = (r[i]! + key[r[(i + 3) % 4]! & 63]!) & 0xffff;
    }
  }
}

/**
 * Undoes `encryptWords` step by step in reverse: rounds from 15 down, words from 3 down, and the
 * mashing before the mixing that it had followed. Any other order would feed `choose` different
 * words than encryption did.
 */
function decryptWords(r: Words, key: number[]): void {
  for (let round = 15; round >= 0; round--) {
    if (MASH_AFTER.includes(round)) {
      for (let i = 3; i >= 0; i--) r[i] = (r[i]! - key[r[(i + 3) % 4]! & 63]!) & 0xffff;
    }
    for (let i = 3; i >= 0; i--) {
      // Rotating left by 16 - n undoes a rotation by n; for 3 that is 13.
      const mixed = rotateLeft(r[i]!, 16 - ROTATIONS[i]!);
      // The mask also wraps negative differences: -1 becomes 65535.
      r[i] = (mixed - key[4 * round + i]! - choose(r, i)) & 0xffff;
    }
  }
}

/** Each bit of the word before chooses between the two words before that one. */
function choose(r: Words, i: number): number {
  // Adding 3 modulo 4 steps back one word without a negative index: for word 0 it gives word 3.
  const selector = r[(i + 3) % 4]!;
  // The two halves never share a bit, so the sum carries nothing. The mask drops the high bits
  // that `~` sets.
  return (selector & r[(i + 2) % 4]!) + (~selector & 0xffff & r[(i + 1) % 4]!);
}

function rotateLeft(word: number, bits: number): number {
  // For example, 0x8001 rotated by 1 gives 0x0003: the top bit comes back at the bottom.
  return ((word << bits) | (word >>> (16 - bits))) & 0xffff;
}

function transform(block: Buffer, work: (words: Words) => void): void {
  const words: Words = [
    block.readUInt16LE(0),
    block.readUInt16LE(2),
    block.readUInt16LE(4),
    block.readUInt16LE(6),
  ];
  work(words);
  for (const [i, word] of words.entries()) block.writeUInt16LE(word, 2 * i);
}

function xor(block: Buffer, other: Uint8Array): void {
  for (let i = 0; i < BLOCK; i++) block[i]! ^= other[i]!;
}
