/*
 * Pins down the exact results of the `Misc` helpers, mostly as tables of input and expected
 * output. The edge cases matter most: malformed base64, views into larger buffers, JSON that
 * breaks off, and values that JSON can't express. Some tests replace the clock, environment
 * variables or a getter, and the shared `afterEach` puts these back so that no test depends on the
 * one before.
 */
import { afterEach, describe, expect, it, vi } from 'vitest';
import { appPaths } from '../../platform/host';
import { Misc } from './misc';

const bytes = (...values: number[]) => Uint8Array.from(values);

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

describe('base64', () => {
  it('is written in both alphabets and read from either', () => {
    // These bytes split into the six-bit values 62, 63 and 60. The first two are the ones that the
    // alphabets write differently, "+/" against "-_".
    const data = bytes(0xfb, 0xff);
    expect(Misc.arrayBufferToBase64(data)).toBe('+/8=');
    expect(Misc.arrayBufferToSafeBase64(data)).toBe('-_8');
    expect(Misc.base64ToUint8Array('+/8=')).toEqual(data);
    expect(Misc.base64ToUint8Array('-_8')).toEqual(data);
    expect(Misc.base64ToHexString(' +/\n8=')).toBe('fbff');
  });

  // Padding is stripped only when the whole length is a multiple of four, so "QQ=" and "QUJD="
  // keep a "=" that is then refused. "Q" alone has too few bits for a byte.
  it.each(['QQ=', 'Q', 'QQ==QQ==', 'Q!==', 'QUJD=', 'Äbcd'])('refuses %j', (text) => {
    expect(() => Misc.base64ToUint8Array(text)).toThrow('Invalid base64 input');
  });

  // "QR==" decodes to the same byte as "QQ==", but its unused low bits aren't zero. Encoding the
  // byte again gives "QQ==", and that difference makes it invalid.
  it.each([
    ['QQ==', true],
    ['QR==', false],
    ['QQ', false],
    ['QQ-_', false],
    ['QQ==\n', false],
    ['====', false],
    ['', false],
    [undefined, false],
  ])('strictly, %j is valid: %s', (text, valid) => expect(Misc.isValidBase64(text)).toBe(valid));

  // Node may place a small `Buffer` in a larger shared block. Handing out its `.buffer` without a
  // copy would expose the whole block, and the length would not be 3.
  it('gives bytes with a buffer of their own, never a piece of the shared pool', () => {
    expect(Misc.base64ToArrayBuffer('QUJD').byteLength).toBe(3);
    expect(Misc.stringToArrayBuffer('ABC').byteLength).toBe(3);
  });
});

it('reads only the part of a buffer that a view shows', () => {
  const view = bytes(1, 2, 3, 4).subarray(1, 3);
  expect(Misc.arrayBufferToString(view)).toBe('0203');
  expect(Misc.concatArrayBuffer(view, bytes(9))).toEqual(bytes(2, 3, 9).buffer);
});

it('turns text into the low eight bits of each character', () => {
  // "€" is U+20AC, so only 0xac is left of it, while "ä" is U+00E4 and fits into one byte.
  expect(new Uint8Array(Misc.stringToArrayBuffer('Aä€'))).toEqual(bytes(0x41, 0xe4, 0xac));
});

it('refuses hexadecimal text with a foreign character and ignores an unpaired digit', () => {
  expect(Misc.hexToBase64('FBff0')).toBe('+/8=');
  for (const text of ['', '0x41', 'fb ff'])
    expect(() => Misc.hexToBase64(text)).toThrow('Invalid hexadecimal input');
});

it('hashes text in its encoding, with the four known names only', () => {
  const sha1 = 'a9993e364706816aba3e25717850c26c9cd0d89d';
  expect(Misc.calcHash('sha1', 'abc')).toBe(sha1);
  // "YWJj" is base64 for "abc", so the digest is the same once the text is decoded by its
  // encoding.
  expect(Misc.calcHash('sha1', 'YWJj', 'base64')).toBe(sha1);
  expect(Misc.calcSHA256('abc').toString('hex')).toBe(Misc.calcHash('sha256', bytes(97, 98, 99)));
  for (const name of ['md5', 'SHA256']) {
    expect(() => Misc.calcHash(name, 'abc')).toThrow(
      'Unsupported hash type, supported values are sha1, sha256, sha384, or sha512',
    );
  }
});

describe('maskJson', () => {
  // Values that break off still get a closing quote after the mask. In the last case the inner
  // JSON has escaped quotes and needs the second pattern of `maskJson`; "pin" as the value of
  // `label` stays, because no colon follows it.
  it.each([
    {
      name: 'a value with comma, brace and escaped quote',
      value: { password: 'a,b}"c\\', userName: 'u' },
      masked: '{"password":"****","userName":"u"}',
    },
    {
      name: 'every depth',
      value: { pin: '1', inner: { pin: '2' } },
      masked: '{"pin":"****","inner":{"pin":"****"}}',
    },
    { name: 'blanks around the colon', value: '{ "pin" : "1" }', masked: '{ "pin":"****" }' },
    { name: 'what a half-written file has of a value', value: '{"pin": "12', masked: '{"pin":"****"' },
    { name: 'one that breaks off in an escape', value: '{"pin": "12\\', masked: '{"pin":"****"' },
    { name: 'no number', value: { pin: 1234 }, masked: '{"pin":1234}' },
    {
      name: 'members of a JSON text inside',
      value: { command: JSON.stringify({ pin: 'a"b\\', password: '\\"', label: 'pin' }), pin: 'c' },
      masked: JSON.stringify({ command: '{"pin":"****","password":"****","label":"pin"}', pin: '****' }),
    },
  ])('hides $name', ({ value, masked }) => expect(Misc.maskJson(value, 'password', 'pin')).toBe(masked));

  // The pattern takes a run without quotes or backslashes in one step. Repeating a group for each
  // character instead could exhaust the regex engine's stack at this length.
  it('hides a whole file', () => {
    expect(Misc.maskJson({ pin: 'A'.repeat(20_000_000) }, 'pin')).toBe('{"pin":"****"}');
  });

  // `JSON.stringify` throws for the circle and returns undefined for undefined, so both fall back
  // to `String(value)`.
  it('gives a text for a value without a JSON form', () => {
    const circle: Record<string, unknown> = {};
    circle.self = circle;
    expect(Misc.maskJson(circle, 'pin')).toBe('[object Object]');
    expect(Misc.maskJson(undefined, 'pin')).toBe('undefined');
  });
});

it('masks a text by its length', () => {
  expect(Misc.toMaskedString('1234')).toBe('****');
  expect(Misc.toMaskedString(undefined)).toBe('');
});

// "null" parses well, but `typeof null` is "object", so it needs its own check. The bigint makes
// `JSON.stringify` throw, which counts as not JSON.
it.each([
  [{}, true],
  ['[1]', true],
  ['null', false],
  ['42', false],
  ['{', false],
  [undefined, false],
  [10n, false],
])('isJson(%s) is %s', (value, expected) => expect(Misc.isJson(value)).toBe(expected));

it.each([
  [undefined, '{}'],
  ['{ "a": 1 }', '{"a":1}'],
  ['a=1&b=2', 'a=1&b=2'],
  [Buffer.from([1, 2]), '{"type":"Buffer","data":[1,2]}'],
  [bytes(1, 2).buffer, '{"type":"Buffer","data":[1,2]}'],
  [{ a: 1 }, '{"a":1}'],
  [10n, '10'],
])('writes the body %s for logs as %s', (body, text) => expect(Misc.stringifyBody(body)).toBe(text));

// Runs of two or more letters are padded to two digits, so "MMM" gives "05". A year keeps as many
// final digits as it has letters: "y" gives "4" for 2024.
it.each([
  ['yyyyMMdd', '20240501'],
  ['yyyy-MM-dd hh:mm:ss', '2024-05-01 09:05:03'],
  ['d.M.yy', '1.5.24'],
  ['MMM y', '05 4'],
])('formats the time by %s', (format, text) => {
  vi.useFakeTimers({ now: new Date(2024, 4, 1, 9, 5, 3) });
  expect(Misc.date(format)).toBe(text);
});

describe('getErrMsg', () => {
  // The order of the code table decides, not the position in the message: `CKR_PIN_INVALID` wins
  // although `CKR_PIN_LOCKED` stands first in the text. An empty string falls through to its JSON
  // form, two quotes.
  it.each([
    [new Error('C_Login: CKR_PIN_INCORRECT:160'), 'The specified PIN is not correct.'],
    ['CKR_PIN_LOCKED after CKR_PIN_INVALID', 'The specified PIN is invalid.'],
    ['CKR_SESSION_HANDLE_INVALID raised by C_Sign', 'The token was removed. Insert it again and retry.'],
    ['CKR_HOST_MEMORY', 'CKR_HOST_MEMORY'],
    [new TypeError(''), 'TypeError'],
    [42, '42'],
    [{ code: 1 }, '{"code":1}'],
    ['', '""'],
    [undefined, 'Unknown error'],
    [10n, 'Unknown error'],
  ])('of %s is %s', (error, text) => expect(Misc.getErrMsg(error)).toBe(text));
});

it.each([false, true])('takes NODE_ENV for a development run unless it is installed (%s)', (isPackaged) => {
  vi.spyOn(appPaths, 'isPackaged', 'get').mockReturnValue(isPackaged);
  vi.stubEnv('NODE_ENV', 'development');
  expect([Misc.isDev(), Misc.isDebug()]).toEqual([!isPackaged, !isPackaged]);
});

it('reads the user name from USERNAME on macOS alone', () => {
  vi.stubEnv('USER', 'user');
  vi.stubEnv('USERNAME', 'username');
  vi.stubEnv('NODE_ENV', 'development');
  // The platform is switched within one test, so the expected names hold only if it is read anew
  // at each call.
  const names = ['win', 'mac', 'lin'].map((platform) => {
    vi.stubEnv('HKW_PLATFORM', platform);
    return Misc.getSystemUserNames();
  });
  expect(names).toEqual(['user', 'username', 'user']);
});
