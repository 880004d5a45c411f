import type * as asn1js from 'asn1js';
import type * as pkijs from 'pkijs';
import { SDNOidNameMap } from '../../common/name-attributes';
import { Logger } from '../core/logger';
import { Misc } from '../core/misc';

/** Distinguished names and the character strings in them. */

const logger = Logger.getLogger('PKIUtils');

const NOT_PRINTABLE = /[^A-Za-z0-9 '()+,\-./:=?]/gu;

/** The bits without the unused ones, four to a digit; a shorter last group counts as a number of its own. */
export function bitStringToHex(bitString: asn1js.BitString): string {
  const { valueHexView, unusedBits } = bitString.valueBlock;
  const usedBits = 8 * valueHexView.length - unusedBits;
  const digits = Misc.uint8ArrayToHexString(valueHexView)
    .toUpperCase()
    .slice(0, Math.ceil(usedBits / 4));
  const lastBits = usedBits % 4;
  if (lastBits === 0) return digits;
  return digits.slice(0, -1) + (Number.parseInt(digits.slice(-1), 16) >> (4 - lastBits));
}

/**
 * Short names and their values, as the record's `subject` and `issuer` hold them in JSON. Attributes without
 * a short name are dropped, so two different names can read alike.
 */
export function nameToPairs(name: pkijs.RelativeDistinguishedNames): [string, string[]][] {
  const values = new Map<string, string[]>();
  for (const { type, value } of name.typesAndValues) {
    const shortName = SDNOidNameMap.get(type);
    if (!shortName) continue;
    values.set(shortName, [...(values.get(shortName) ?? []), valueText(value)]);
  }
  return [...values];
}

function valueText(value: asn1js.BaseBlock): string {
  if (isBitString(value)) return bitStringToHex(value);
  const text = (value as asn1js.Utf8String).valueBlock.value as unknown;
  // RFC 4514, 2.4: what isn't a string stands as its DER.
  return typeof text === 'string' ? text : `#${Misc.arrayBufferToString(value.toBER())}`;
}

function isBitString(value: asn1js.BaseBlock): value is asn1js.BitString {
  return value.idBlock.tagNumber === 3;
}

/** One line such as "CN=Alice, OU=Sales, OU=Support". */
export function pairsToLine(pairs: Iterable<readonly [string, readonly string[]]>): string {
  return Array.from(pairs, ([name, values]) => values.map((value) => `${name}=${value}`))
    .flat()
    .join(', ');
}

type SubjectMap = ReadonlyMap<string, readonly string[]> | Readonly<Record<string, readonly string[]>>;

export function getSubjDnStr(subject: SubjectMap | undefined): string {
  if (!subject) {
    logger.warn('getSubjDnStr(): No subject');
    return '';
  }
  return pairsToLine(subject instanceof Map ? subject : Object.entries(subject));
}

/** Whether ASN.1's PrintableString can hold the text. */
export function isPrintableString(text: string): boolean {
  return text !== '' && getNonPrintableStrings(text) === '';
}

export function getNonPrintableStrings(text: string): string {
  return (text.match(NOT_PRINTABLE) ?? []).join('');
}
