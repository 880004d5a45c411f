/*
 * Turns the text of a directory name into the structure that pkijs encodes. The text is cut into
 * attributes, their types are looked up in `ATTRIBUTES`, and `toName` builds the result from the
 * grouped list. The first piece that can't be read throws, so there is no partial name.
 */
import type { RelativeDistinguishedNames } from 'pkijs';
import { ASN1AttributeType, RFC4519Style } from '../../../common/name-attributes';
import { t } from '../../locales';
import { toName } from '../../token/csr/pkcs10';

const { C, O, OU, CN, ST, L, Title, SerialNumber, GivenName, SN, DC, Uid, Description } = RFC4519Style;
const { OrganizationIdentifier } = ASN1AttributeType;

/**
 * The keys are both the accepted spellings, compared without regard to case, and the list that the
 * error shows.
 */
const ATTRIBUTES = {
  C,
  O,
  OU,
  CN,
  ST,
  L,
  Title,
  SerialNumber,
  GivenName,
  SN,
  DC,
  OrganizationIdentifier,
  Uid,
  Description,
};

/**
 * Reads a name such as "CN=Alice,O=Example\, Inc.". Attributes whose types are spelled alike come together, where
 * the first of them stands.
 */
export function parseDirectoryName(text: string): RelativeDistinguishedNames {
  // Keyed by the type as typed, and a Map keeps insertion order: "cn=a\=1,CN=b,cn=c" gives "a=1",
  // "c", "b".
  const groups = new Map<string, { oid: string; type: string; value: string }[]>();
  // Pieces aren't trimmed, so in "CN=a, O=x" the second type is " O", which `findOid` refuses.
  for (const piece of text.trim().split(/(?<!\\),/)) {
    const [type = '', value, ...more] = piece.split(/(?<!\\)=/);
    if (value === undefined || more.length > 0) {
      throw new Error(t('error.dirname-invalid-format', { value: text }));
    }
    if (value.trim() === '') throw new Error(t('error.dirname-invalid-value', { value }));
    const attribute = { oid: findOid(type), type: 'UTF8String', value: value.replace(/\\([,=])/g, '$1') };
    groups.set(type, [...(groups.get(type) ?? []), attribute]);
  }
  return toName([...groups.values()].flat());
}

function findOid(type: string): string {
  const found = Object.entries(ATTRIBUTES).find(([name]) => name.toLowerCase() === type.toLowerCase());
  if (found) return found[1].oid;
  const supportedTypes = Object.keys(ATTRIBUTES).join(', ');
  throw new Error(t('error.dirname-unsupported-attr', { attr: type, supportedTypes }));
}
