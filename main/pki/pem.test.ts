/*
 * Checks how PEM text is taken apart and put together, and how names, strings and bit strings are
 * turned into readable text. The cases run on small values made by hand and need neither files nor
 * other programs.
 */
import * as asn1js from 'asn1js';
import * as pkijs from 'pkijs';
import { describe, expect, it } from 'vitest';
import { nameToPairs } from './names';
import { PKIUtils } from './pki-utils';

/**
 * Ends its lines with LF, where the framing code writes CR LF.
 */
const block = (label: string, body: string) => `-----BEGIN ${label}-----\n${body}\n-----END ${label}-----\n`;

describe('PEM text', () => {
  it('decodes the blocks whose label fits and whose body is base64 alone', () => {
    const text =
      block('CERTIFICATE', 'AA\r\nE=') + block('PRIVATE KEY', 'Ag==') + block('CERTIFICATE', 'A w==');
    // The first body joins to "AAE=", the bytes 0 and 1. The third has a space in it, so its block
    // is skipped rather than repaired.
    const bytes = (tag?: string) => PKIUtils.decodePEM(text, tag).map((der) => [...der]);
    expect(bytes('CERTIFICATE')).toEqual([[0, 1]]);
    expect(bytes()).toEqual([[0, 1], [2]]);
  });

  it('loses only the first header and footer of a kind', () => {
    const two = PKIUtils.removeHeader(block('CERTIFICATE', 'AAAA') + block('CERTIFICATE', 'BBBB'));
    // The second header stays but loses its spaces, as those are removed from the whole text at
    // the end.
    expect(two).toBe('AAAA-----BEGINCERTIFICATE-----BBBB-----ENDCERTIFICATE-----');
    // Only spaces, CR and LF are removed, so the tab survives.
    expect(PKIUtils.removeHeader(block('EC PRIVATE KEY', 'AA\tAA'))).toBe('AA\tAA');
    expect(PKIUtils.removeHeader('')).toBe('');
    expect(PKIUtils.removeHeader(undefined)).toBeUndefined();
  });

  it('breaks lines after 64 characters and ends them with CR LF', () => {
    const lines = PKIUtils.fmt2pem('A'.repeat(130)).split('\r\n');
    expect(lines.map(({ length }) => length)).toEqual([64, 64, 2]);
    // A full last line gets no break after it.
    expect(PKIUtils.fmt2pem('A'.repeat(64))).toHaveLength(64);
    expect(PKIUtils.csr2pem('AAAA')).toBe(
      '-----BEGIN CERTIFICATE REQUEST-----\r\nAAAA\r\n-----END CERTIFICATE REQUEST-----\r\n',
    );
    expect([...PKIUtils.pemToDer(PKIUtils.toPem('AAEC'))]).toEqual([0, 1, 2]);
  });
});

describe('texts of names', () => {
  it('show an attribute that is no string as its DER', () => {
    const lines = ['A', 'B'].map((value) => new asn1js.Utf8String({ value }));
    // The value is a SEQUENCE of two strings. Its DER is 30 06 for six bytes of content, then 0c
    // 01 41 and 0c 01 42 for "A" and "B".
    const address = { type: '2.5.4.16', value: new asn1js.Sequence({ value: lines }) as never };
    const typesAndValues = [new pkijs.AttributeTypeAndValue(address)];
    const name = new pkijs.RelativeDistinguishedNames({ typesAndValues });
    expect(nameToPairs(name)).toEqual([['POSTALADDRESS', ['#30060c01410c0142']]]);
  });

  it.each([
    {
      subject: new Map([
        ['CN', ['Alice']],
        ['OU', ['Sales', 'Support']],
      ]),
      text: 'CN=Alice, OU=Sales, OU=Support',
    },
    { subject: { CN: ['Alice'] } as Record<string, string[]>, text: 'CN=Alice' },
    { subject: {} as Record<string, string[]>, text: '' },
    { subject: undefined, text: '' },
  ])('writes a subject as "$text"', ({ subject, text }) => {
    expect(PKIUtils.getSubjDnStr(subject)).toBe(text);
  });

  // An empty text counts as not printable although it has no offending characters, and the emoji
  // has to come back whole, not as half a surrogate pair.
  it.each([
    { text: "Alice (a+b)='c', d-e./f: g?", printable: true, others: '' },
    { text: 'Alice_1', printable: false, others: '_' },
    { text: 'Zoë@\n🙂', printable: false, others: 'ë@\n🙂' },
    { text: '', printable: false, others: '' },
  ])('finds what a PrintableString cannot hold: $text', ({ text, printable, others }) => {
    expect(PKIUtils.isPrintableString(text)).toBe(printable);
    expect(PKIUtils.getNonPrintableStrings(text)).toBe(others);
  });

  // The last digit is the value of the bits left over, without zeros added: a5 c0 less 6 bits is
  // 1010 0101 11, so "A5" and then 3.
  it.each([
    { bytes: [0xa5, 0xc0], unusedBits: 6, hex: 'A53' },
    { bytes: [0x0f], unusedBits: 0, hex: '0F' },
    { bytes: [0xc0], unusedBits: 6, hex: '3' },
    { bytes: [0xab, 0xc0], unusedBits: 4, hex: 'ABC' },
    { bytes: [], unusedBits: 0, hex: '' },
  ])('writes a bit string as "$hex"', ({ bytes, unusedBits, hex }) => {
    const bitString = new asn1js.BitString({ valueHex: Uint8Array.from(bytes), unusedBits });
    expect(PKIUtils.bitStringToHex(bitString)).toBe(hex);
  });
});
