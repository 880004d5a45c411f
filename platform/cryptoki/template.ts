import { attribute } from './attribute-table';
import { ulongBytes } from './structures';
import type { Attribute } from './types';

export type AttributeName = keyof typeof attribute;

interface KindValues {
  number: number;
  boolean: boolean;
  text: string;
  bytes: Buffer;
  /** A DER OCTET STRING. */
  point: Buffer;
  /** Tokens keep unset dates as empty values. */
  date: Date | undefined;
}
type Kind = keyof KindValues;
type KindOf<N extends AttributeName> = (typeof attribute)[N]['kind'];

/** What reading the attribute gives. */
export type AttributeValue<N extends AttributeName> = KindValues[KindOf<N>];

/** Attributes by name, in the order in which the library is to get them. */
export type AttributeTemplate = {
  [N in AttributeName]?: KindOf<N> extends 'bytes' | 'point' ? Uint8Array : AttributeValue<N>;
};

export type PlainValue = number | boolean | string | Uint8Array;

interface PlainAttribute {
  type: number;
  value: PlainValue;
}

const namesByType = new Map<number, AttributeName>();
// CKA_EC_PARAMS has two names; keys are read under the first.
for (const name of Object.keys(attribute) as AttributeName[]) {
  const { type } = attribute[name];
  if (!namesByType.has(type)) namesByType.set(type, name);
}

export function attributeType(name: string): number {
  return lookUp(name).type;
}

function lookUp(name: string): { type: number; kind: Kind } {
  if (!Object.hasOwn(attribute, name)) throw new TypeError(`Unknown attribute '${name}'`);
  return attribute[name as AttributeName];
}

export class Template {
  static toPkcs11(template?: AttributeTemplate): PlainAttribute[] {
    return Object.entries(template ?? {}).map(([name, value]) => {
      const { type, kind } = lookUp(name);
      // Left out silently, it would widen a search, and what is found may be deleted.
      if (value === undefined || value === null) throw new TypeError(`Attribute '${name}' has no value`);
      return { type, value: kind === 'date' ? dateText(value as Date) : (value as PlainValue) };
    });
  }

  static fromPkcs11(attributes: Attribute[]): AttributeTemplate {
    return Object.fromEntries(
      attributes.map(({ type, value }) => {
        const name = namesByType.get(type);
        if (!name) throw new Error(`Can not get type for attribute '0x${type.toString(16)}'.`);
        return [name, parseValue(name, value)];
      }),
    );
  }
}

export function parseValue<N extends AttributeName>(name: N, bytes: Buffer): AttributeValue<N> {
  const parsers: { [K in Kind]: () => KindValues[K] } = {
    number: () => bytes.reduceRight((number, byte) => number * 256 + byte, 0),
    boolean: () => bytes.some((byte) => byte !== 0),
    text: () => bytes.toString('utf8'),
    bytes: () => bytes,
    // Some tokens leave out the OCTET STRING.
    point: () => (BARE_POINT_BYTES.includes(bytes.length) ? wrapPoint(bytes) : bytes),
    date: () => parseDate(bytes.toString('latin1')),
  };
  return parsers[attribute[name].kind]() as AttributeValue<N>;
}

/** On P-256, P-384 and P-521. Both forms begin with the same byte, but none is as long as one of the other. */
const BARE_POINT_BYTES = [65, 97, 133];

/** CKA_EC_POINT: the uncompressed point in a DER OCTET STRING. */
export function wrapPoint(point: Uint8Array): Buffer {
  const { length } = point;
  return Buffer.concat([Buffer.from(length < 0x80 ? [4, length] : [4, 0x81, length]), point]);
}

/** The attributes as a library with CK_ULONGs of this size takes them. */
export function encodeAttributes(attributes: PlainAttribute[], ulongSize: 4 | 8): Attribute[] {
  return attributes.map(({ type, value }) => ({ type, value: valueBytes(value, ulongSize) }));
}

function valueBytes(value: PlainValue, ulongSize: 4 | 8): Buffer {
  if (typeof value === 'number') return ulongBytes(value, ulongSize);
  if (typeof value === 'boolean') return Buffer.from([value ? 1 : 0]);
  return Buffer.from(value as string);
}

/** CK_DATE: YYYYMMDD. */
function dateText(date: Date): string {
  const year = String(date.getFullYear()).padStart(4, '0');
  const [month, day] = [date.getMonth() + 1, date.getDate()].map((part) => String(part).padStart(2, '0'));
  return `${year}${month}${day}`;
}

function parseDate(text: string): Date | undefined {
  const match = /^(\d{4})(\d\d)(\d\d)$/.exec(text);
  return match ? new Date(Number(match[1]), Number(match[2]) - 1, Number(match[3])) : undefined;
}
