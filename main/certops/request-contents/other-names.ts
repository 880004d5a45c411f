/*
 * Builds the otherName form of a GeneralName from a profile's entry. `createOtherNames` takes the
 * entry's description, settles its source, and then either wraps plain texts for the two type ids
 * known here or lets the profile describe the value itself. Both ways end in `otherName`, which
 * the security identifier extension uses too.
 */
import {
  type BaseBlock,
  Constructed,
  fromBER,
  Integer,
  ObjectIdentifier,
  Sequence,
  Utf8String,
} from 'asn1js';
import type { ExtensionValue, OtherNameValue } from '../../../common/cert-profile';
import { isRecord } from '../../../common/is-record';
import { octetString, tagged } from '../../pkcs11/keys/der';
import { generateValue } from '../../token/csr/pkcs10';
import { CertReqInfoGenError } from './cert-req-info-gen-error';
import { assertNameSource, findValues, missingValue, type Sources, toNameTexts } from './entry-values';
import { parseInteger } from './parse-integer';

/** The names that Microsoft gives users and domain controllers. */
const UPN = '1.3.6.1.4.1.311.20.2.3';
const GUID = '1.3.6.1.4.1.311.25.1';

/** OtherName of RFC 5280, section 4.2.1.6, as one of the GeneralNames. */
export function otherName(typeId: string, value: BaseBlock): BaseBlock {
  // The tag 0 replaces the sequence's own tag, and `tagged` puts a second one around the value.
  // For the type 1.2.3 the bytes begin a0 13, 06 02 2a 03, a0 0d.
  return new Constructed({
    idBlock: { tagClass: 3, tagNumber: 0 },
    value: [new ObjectIdentifier({ value: typeId }), tagged(0, value)],
  });
}

export function descriptionOf({ value }: ExtensionValue): OtherNameValue | undefined {
  return isRecord(value) ? (value as OtherNameValue) : undefined;
}

export function createOtherNames(nameEntry: ExtensionValue, sources: Sources): BaseBlock[] {
  const description = descriptionOf(nameEntry);
  if (!description) throw new CertReqInfoGenError('MalformedProfile', nameEntry.id, nameEntry);
  const entry = assertNameSource(nameEntry, unsupportedSource);
  const { typeId, value } = description;
  if (typeId !== UPN && typeId !== GUID) {
    return createCustomValue(entry, description, sources).map((block) => otherName(typeId, block));
  }
  // `value` may also be a list of fields, which is no text for these two types.
  const fixed = typeof value === 'string' ? value : undefined;
  return toNameTexts(entry, findValues(entry, fixed, sources)).map((text) =>
    otherName(typeId, typeId === UPN ? new Utf8String({ value: text }) : octetString(Buffer.from(text))),
  );
}

export const unsupportedSource = (source: string) =>
  new Error(`Unsupported SAN GeneralName source: ${source}`);

/** A type that the profile itself describes: its DER, or fields that make a sequence once all are there. */
function createCustomValue(
  entry: ExtensionValue,
  { value, b64Value }: OtherNameValue,
  sources: Sources,
): BaseBlock[] {
  if (entry.source === 'FIXED_VALUE')
    return findValues(entry, b64Value, sources).map((der) => decode(der, entry));
  const fields = Array.isArray(value) ? value : [];
  // The fields are looked up without `mandatory` or `multiValue`: a lacking one yields nothing
  // instead of throwing, and one with several values throws. So a field adds at most one block,
  // and comparing the counts below tells whether the sequence is whole.
  const blocks = fields.flatMap(({ id, name, type }) =>
    findValues<string>({ id, name, source: entry.source, sourceField: id }, undefined, sources).map((text) =>
      getAsn1BaseBlock(type, text),
    ),
  );
  const isWhole = blocks.length > 0 && blocks.length === fields.length;
  return isWhole ? [new Sequence({ value: blocks })] : missingValue(entry);
}

function decode(base64: string, entry: ExtensionValue): BaseBlock {
  const der = new Uint8Array(Buffer.from(base64, 'base64'));
  // The offset is -1 when the bytes can't be read, so the comparison refuses those as well.
  const { offset, result } = fromBER(der);
  // What stands behind the value would leave the request without a word.
  if (offset !== der.length) throw new CertReqInfoGenError('MalformedProfile', entry.id, entry);
  return result;
}

function getAsn1BaseBlock(type: string, text: string): BaseBlock {
  if (type === 'INTEGER') return Integer.fromBigInt(parseInteger(text));
  if (type === 'UTF8String' || type === 'PrintableString') return generateValue(type, text);
  throw new Error(`Unsupported Asn1Type: ${type}`);
}
