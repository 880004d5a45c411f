/*
 * Checks the byte layout that `writeStructure` gives attribute and mechanism fields, and that
 * `StructureReader` reads an information structure back in field order. Both run with eight-byte
 * and four-byte CK_ULONGs, while pointers stay eight bytes wide. A fixed base address makes the
 * written pointers predictable, so whole buffers compare as hex.
 */
import { expect, it } from 'vitest';
import {
  attributeFields,
  mechanismFields,
  StructureReader,
  type UlongSize,
  ulongBytes,
  writeStructure,
} from './structures';
import { MechParams } from './types';

/**
 * A pointer is this base plus an offset, little-endian: two attributes of 24 bytes put the first
 * value at 0x1030, written `3010000000000000`.
 */
const BASE = 0x1000n;
const write = (fields: Parameters<typeof writeStructure>[0], ulongSize: UlongSize) =>
  writeStructure(fields, ulongSize, () => BASE).toString('hex');

/**
 * The empty value still takes eight bytes, so its pointer is 0x1038 rather than null, though its
 * length is 0.
 */
const template = [
  { type: 0x102, value: Buffer.from('abcd', 'hex') },
  { type: 0x3, value: Buffer.alloc(0) },
];
/**
 * The parameter length covers only its own fields, 0x18 or 0x10 bytes, not the two context bytes
 * behind its pointer.
 */
const mechanism = {
  mechanism: 0x1d,
  parameter: {
    type: MechParams.SignAdditionalContext,
    hedgeVariant: 1,
    pContext: Buffer.from('beef', 'hex'),
  },
} as const;

it.each([
  {
    name: 'a template for Linux and macOS',
    written: write(attributeFields(template), 8),
    expected: [
      ...['0201000000000000', '3010000000000000', '0200000000000000'],
      ...['0300000000000000', '3810000000000000', '0000000000000000'],
      ...['abcd000000000000', '0000000000000000'],
    ],
  },
  {
    name: 'a template for Windows',
    written: write(attributeFields(template), 4),
    expected: [
      ...['02010000', '2010000000000000', '02000000'],
      ...['03000000', '2810000000000000', '00000000'],
      ...['abcd000000000000', '0000000000000000'],
    ],
  },
  {
    name: 'a mechanism whose parameter points further, for Linux and macOS',
    written: write(mechanismFields(mechanism, 8), 8),
    expected: [
      ...['1d00000000000000', '1810000000000000', '1800000000000000'],
      ...['0100000000000000', '3010000000000000', '0200000000000000'],
      'beef000000000000',
    ],
  },
  {
    name: 'a mechanism whose parameter points further, for Windows',
    written: write(mechanismFields(mechanism, 4), 4),
    expected: [
      ...['1d000000', '1010000000000000', '10000000'],
      ...['01000000', '2010000000000000', '02000000'],
      'beef000000000000',
    ],
  },
])('lays out $name', ({ written, expected }) => {
  expect(written).toBe(expected.join(''));
});

it.each([
  { name: 'Linux and macOS', ulongSize: 8 as const, gap: 6 },
  { name: 'Windows', ulongSize: 4 as const, gap: 0 },
])('reads an information structure of $name', ({ ulongSize, gap }) => {
  // Version and text end at offset 34. An eight-byte CK_ULONG is read from the next multiple of 8,
  // 40, hence the gap of 6; packed structures continue at 34.
  const bytes = Buffer.concat([
    Buffer.from([2, 40]),
    Buffer.from('maker'.padEnd(32)),
    Buffer.alloc(gap),
    Buffer.alloc(ulongSize, 0xff),
    ulongBytes(7, ulongSize),
  ]);
  const reader = new StructureReader(bytes, ulongSize);
  expect(reader.version()).toEqual({ major: 2, minor: 40 });
  expect(reader.text(32)).toBe('maker');
  // CK_UNAVAILABLE_INFORMATION must stay larger than any true value.
  expect(reader.ulong()).toBeGreaterThanOrEqual(0xffffffff);
  expect(reader.ulong()).toBe(7);
});
