/*
 * Checks the way from named template values to PKCS#11 attributes and back, the errors for entries
 * that can't be translated, and which name an enum gives for a shared number. EC points get their
 * own cases because they may arrive with or without the DER wrapping.
 */
import { expect, it } from 'vitest';
import { KeyGenMechanism, KeyType, MechanismEnum, ObjectClass } from './constants';
import { type AttributeTemplate, encodeAttributes, parseValue, Template } from './template';

it('turns a template into attributes in the order of its keys, and back', () => {
  // Months count from 0 in `Date`, so 2 is March and becomes `03` in the text.
  const template: AttributeTemplate = {
    class: ObjectClass.PRIVATE_KEY,
    token: true,
    label: 'Schlüssel',
    startDate: new Date(2026, 2, 5),
    paramsECDSA: Buffer.from('0603', 'hex'),
  };
  const attributes = Template.toPkcs11(template);
  expect(attributes).toEqual([
    { type: 0x0, value: 3 },
    { type: 0x1, value: true },
    { type: 0x3, value: 'Schlüssel' },
    { type: 0x110, value: '20260305' },
    { type: 0x180, value: Buffer.from('0603', 'hex') },
  ]);
  // The class takes four or eight bytes here, and `parseValue` must read 3 from either width.
  for (const ulongSize of [4, 8] as const) {
    expect(Template.fromPkcs11(encodeAttributes(attributes, ulongSize))).toEqual(template);
  }
  expect(Template.toPkcs11()).toEqual([]);
});

// `toString` is inherited by every plain object, so this case fails unless the lookup accepts own
// keys only.
it.each([
  { name: 'an unknown name', act: () => Template.toPkcs11({ toString: 1 } as never), error: /'toString'/ },
  {
    name: 'a name without a value',
    act: () => Template.toPkcs11({ id: undefined }),
    error: "Attribute 'id' has no value",
  },
  {
    name: 'an unknown type',
    act: () => Template.fromPkcs11([{ type: 0x80000003, value: Buffer.alloc(1) }]),
    error: "Can not get type for attribute '0x80000003'.",
  },
])('refuses $name', ({ act, error }) => {
  expect(act).toThrow(error);
});

// Lengths below 0x80 fit in one byte, as 65 does in `0441`; 133 needs the long form, `81` and then
// `85`.
it.each([
  { curve: 'P-256', size: 65, header: '0441' },
  { curve: 'P-384', size: 97, header: '0461' },
  { curve: 'P-521', size: 133, header: '048185' },
])('gives a point on $curve in its OCTET STRING, also when the token leaves that out', ({ size, header }) => {
  // Filled with 4, the bare point starts with the same byte as the OCTET STRING tag, so only the
  // length can tell them apart: 65 bare, 67 wrapped.
  const point = Buffer.alloc(size, 4);
  const whole = Buffer.concat([Buffer.from(header, 'hex'), point]);
  for (const value of [point, whole]) expect(parseValue('pointEC', value)).toEqual(whole);
});

it.each([
  [KeyType[KeyType.ECDSA], 'EC'],
  [KeyType[0x80000000], 'VENDOR_DEFINED'],
  [KeyGenMechanism[KeyGenMechanism.ECDSA], 'EC'],
  [MechanismEnum[MechanismEnum.SHA1], 'SHA_1'],
  [MechanismEnum[MechanismEnum.CAST5_CBC], 'CAST128_CBC'],
  [ObjectClass[0x80000001], undefined],
])('names a number that has several names by the last: %s', (name, expected) => {
  expect(name).toBe(expected);
});
