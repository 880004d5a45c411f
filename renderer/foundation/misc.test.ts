/*
 * Checks the helpers of `Misc` and the PEM functions of `PKIUtils` against fixed results, and
 * base64 against Node's `Buffer`. Tests that depend on the clock, the browser's languages or the
 * locale of dayjs replace these first and restore them at their end, because the state is shared
 * by the tests that follow.
 */
import dayjs from 'dayjs';
import 'dayjs/locale/de';
import { describe, expect, it, vi } from 'vitest';
import { IPCException } from './client/ipc-exception';
import { Misc } from './misc';
import { PKIUtils } from './pki-utils';

// `undefined` has neither fields nor a JSON form, so its text comes from `String`. The record with
// only a code has no words to show and appears as JSON.
it.each([
  { name: 'an error', error: new Error('gone'), text: 'gone' },
  { name: 'a text', error: 'gone', text: 'gone' },
  { name: 'a record with `what`', error: { what: 'gone' }, text: 'gone' },
  { name: 'nothing', error: undefined, text: 'undefined' },
  { name: 'a record without words', error: { code: 7 }, text: '{"code":7}' },
])('gives the text of $name', ({ error, text }) => {
  expect(Misc.getErrMsg(error)).toBe(text);
});

it('shows the fields of a failure that came without words', () => {
  expect(Misc.getErrMsg(new IPCException('login', ''))).toContain('"where":"login"');
});

it('carries every byte and every character through base64', () => {
  // A byte array stores each index modulo 256, so every byte value occurs. The length takes seven
  // chunks of 10,000; as 10,000 isn't divisible by three, encoding each chunk alone would put
  // padding in the middle of the text.
  const bytes = Uint8Array.from({ length: 70_000 }, (_, index) => index);
  const text = Misc.arrayBufferToBase64(bytes);
  expect(text).toBe(Buffer.from(bytes).toString('base64'));
  expect(Buffer.from(Misc.base64ToArrayBuffer(text)).equals(bytes)).toBe(true);
  expect(Misc.utf8ToBase64('Zürich 鍵')).toBe(Buffer.from('Zürich 鍵').toString('base64'));
});

describe('withinPeriod', () => {
  it.each([
    ['2025-03-01T11:59:00', false],
    ['2025-03-01T12:01:00', true],
    ['2025-03-31T11:59:00', true],
    ['2025-03-31T12:01:00', false],
  ])('of 30 days from the first of March at noon holds %s: %s', (date, isWithin) => {
    // The period ends on 31 March at noon, and the dates lie a minute either side of its two ends.
    // Counting calendar days keeps noon as the end even where the clocks change in March; 720
    // hours would end at one o'clock there.
    vi.useFakeTimers({ now: new Date('2025-03-01T12:00:00') });
    expect(Misc.withinPeriod(date, 30)).toBe(isWithin);
    vi.useRealTimers();
  });
});

// No browser tag fits "de" in the first row, so the bare language is used. In the second, "en-GB"
// is the first that fits, which puts the day before the month.
it.each([
  { language: 'de', browser: ['en-US'], date: '05. März 2025' },
  { language: 'en', browser: ['de-DE', 'en-GB', 'en'], date: '05 Mar 2025' },
])('writes dates in the language of the window ($language), not of the browser ($browser)', (row) => {
  vi.stubGlobal('navigator', { languages: row.browser });
  dayjs.locale(row.language);
  expect(Misc.convertToDate('2025-03-05T12:00:00')).toBe(row.date);
  dayjs.locale('en');
  vi.unstubAllGlobals();
});

it('compares maps by their values, whatever their order', () => {
  const map = new Map([
    ['a', ['1']],
    ['b', ['2']],
  ]);
  expect(
    Misc.compareMaps(
      map,
      new Map([
        ['b', ['2']],
        ['a', ['1']],
      ]),
    ),
  ).toBe(true);
  expect(
    Misc.compareMaps(
      map,
      new Map([
        ['a', ['1']],
        ['b', ['3']],
      ]),
    ),
  ).toBe(false);
  // Sizes and values are equal here, so only the check that the key exists can tell the maps
  // apart.
  expect(Misc.compareMaps(new Map([['a', undefined]]), new Map([['b', undefined]]))).toBe(false);
});

it('flattens lists by position and drops what is empty', () => {
  expect(Misc.dotNotate({ a: { b: [1, { c: null }], d: {} }, e: false })).toEqual({
    'a.b.0': 1,
    'a.b.1.c': null,
    e: false,
  });
});

it('frames PEM text as it takes it apart', () => {
  const body = 'A'.repeat(64) + 'B'.repeat(64);
  const pem = PKIUtils.appendHeader('CERTIFICATE', PKIUtils.fmt2pem(body));
  expect(pem).toBe(
    `-----BEGIN CERTIFICATE-----\r\n${'A'.repeat(64)}\r\n${'B'.repeat(64)}\r\n-----END CERTIFICATE-----\r\n`,
  );
  expect(PKIUtils.b642ary(PKIUtils.removeHeader(pem))).toEqual(PKIUtils.b642ary(body));
  expect(PKIUtils.appendHeader('CERTIFICATE', '')).toBe('');
});
