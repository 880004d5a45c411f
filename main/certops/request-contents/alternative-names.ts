/*
 * Turns the entries of a profile's alternative name extension into the GeneralNames of a
 * certificate request. Each entry is resolved to its values from the request's sources, and an
 * encoder chosen by the entry's kind makes a tagged name of each text. The encoders return nothing
 * for text that they can't hold, which is then reported against the entry, so a bad value stops
 * the request and isn't dropped.
 */
import { isIP } from 'node:net';
import { type BaseBlock, ObjectIdentifier, Primitive, Sequence } from 'asn1js';
import ipaddr from 'ipaddr.js';
import type { ExtensionValue } from '../../../common/cert-profile';
import { tagged } from '../../pkcs11/keys/der';
import { GeneralNameType } from '../../pki/general-name';
import { CertReqInfoGenError } from './cert-req-info-gen-error';
import { parseDirectoryName } from './directory-name';
import { assertNameSource, findValues, type Sources, toNameTexts } from './entry-values';
import { createOtherNames, unsupportedSource } from './other-names';
import { type ExtensionBuilder, requestExtension } from './requested-extension';

/** The alternative names of the subject, or of the issuer. */
export const genSanIan: ExtensionBuilder = (extension, sources) => {
  if (!extension.value?.length) throw new CertReqInfoGenError('MalformedProfile', extension.name);
  const value = extension.value.flatMap((entry) => {
    const names = createGeneralNames(entry, sources);
    if (names.length === 0 && entry.mandatory) {
      throw new CertReqInfoGenError('NotFoundReference', entry.id, entry);
    }
    return names;
  });
  // A GeneralNames sequence must hold at least one name, so when only optional entries came up
  // empty the extension is left out.
  return value.length > 0 ? requestExtension(extension, new Sequence({ value })) : undefined;
};

/** GeneralNames of RFC 5280, section 4.2.1.6. */
function createGeneralNames(entry: ExtensionValue, sources: Sources): BaseBlock[] {
  const kind = entry.name.toUpperCase();
  // Goes first because `createOtherNames` gets the whole entry and finds its values itself.
  if (kind === 'OTHERNAME') return createOtherNames(entry, sources);
  const fixed = typeof entry.value === 'string' ? entry.value : undefined;
  const values = findValues(assertNameSource(entry, unsupportedSource), fixed, sources);
  // Returns before the kind is looked up, so an unsupported kind throws only when it has a value.
  // The caller decides whether an empty result is an error.
  if (values.length === 0) return [];
  if (kind === 'DIRECTORYNAME') {
    // All values together form one directory name, while the kinds below give one name for each
    // text.
    const name = parseDirectoryName(values.join('\n'));
    return [tagged(GeneralNameType.DIRECTORY_NAME, name.toSchema())];
  }
  const encode = ENCODERS.get(kind);
  if (!encode) throw new Error(`Unsupported SAN GeneralName type: ${kind}`);
  return toNameTexts(entry, values).map((text) => {
    const name = encode(text);
    if (!name) throw new CertReqInfoGenError('InvalidValue', entry.id, entry);
    return name;
  });
}

/** By the kind in upper case. Nothing for a text that such a name can't hold. */
const ENCODERS = new Map<string, (text: string) => BaseBlock | undefined>([
  ['RFC822NAME', (text) => asciiName(GeneralNameType.EMAIL, text)],
  ['DNSNAME', (text) => asciiName(GeneralNameType.DNS, text)],
  ['UNIFORMRESOURCEIDENTIFIER', (text) => asciiName(GeneralNameType.URI, text)],
  ['IPADDRESS', ipAddress],
  ['REGISTEREDID', registeredId],
]);

function name(tagNumber: GeneralNameType, bytes: Iterable<number>): BaseBlock {
  // Tag class 3 is asn1js's number for context-specific. The tag replaces the type's own one, so
  // the bytes are the bare content.
  return new Primitive({ idBlock: { tagClass: 3, tagNumber }, valueHex: Uint8Array.from(bytes) });
}

/** Letters beyond ASCII would lose bits and so name somebody else. */
function asciiName(type: GeneralNameType, text: string): BaseBlock | undefined {
  // Within ASCII each character is a single byte in UTF-8, so the bytes are the character codes.
  return /^\p{ASCII}*$/u.test(text) ? name(type, Buffer.from(text)) : undefined;
}

/** The parser also takes what is short or octal, and so would name another computer. */
function ipAddress(text: string): BaseBlock | undefined {
  const bytes = ipaddr.parse(text).toByteArray();
  return isIP(text) ? name(GeneralNameType.IP_ADDRESS, bytes) : undefined;
}

function registeredId(text: string): BaseBlock | undefined {
  const { valueBlock } = new ObjectIdentifier({ value: text });
  // Takes the value block alone, without the identifier's own tag and length, as `name` adds the
  // tag. Empty content means that the text gave no identifier.
  const content = new Uint8Array(valueBlock.toBER());
  return content.length > 0 ? name(GeneralNameType.REGISTERED_ID, content) : undefined;
}
