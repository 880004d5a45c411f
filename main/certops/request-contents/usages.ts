/*
 * Encodes key usages as a bit string and extended key usages as a sequence of object identifiers.
 * Both builders let `findValues` decide which entries count, and names unknown here are dropped
 * without an error.
 */
import { BitString, ObjectIdentifier, Sequence } from 'asn1js';
import { KEY_USAGES } from '../../pki/extensions';
import { findValues } from './entry-values';
import { type ExtensionBuilder, requestExtension, withFixedSource } from './requested-extension';

/** Profiles may name others. */
const NAMES: readonly unknown[] = KEY_USAGES;

/** An input, or what the user's record says, only switches on the usage that the profile names. */
export const generateKeyUsage: ExtensionBuilder = (extension, sources) => {
  const bytes = [0, 0];
  for (const entry of withFixedSource(extension)) {
    const bit = NAMES.indexOf(entry.value);
    // The position in `KEY_USAGES` is the bit's number, counted from the highest bit of the first
    // byte. "decipherOnly" is 8, so it sets 0x80 in the second byte.
    if (findValues(entry, entry.value, sources).length > 0 && bit >= 0) bytes[bit >> 3]! |= 0x80 >> (bit & 7);
  }
  // The second byte is written just when it has a bit set.
  const valueHex = Uint8Array.from(bytes[1] ? bytes : bytes.slice(0, 1));
  return requestExtension(extension, new BitString({ valueHex }));
};

const PURPOSES = new Map<unknown, string>([
  ['anyExtendedKeyUsage', '2.5.29.37.0'],
  ['serverAuth', '1.3.6.1.5.5.7.3.1'],
  ['id-kp-serverAuth', '1.3.6.1.5.5.7.3.1'],
  ['clientAuth', '1.3.6.1.5.5.7.3.2'],
  ['id-kp-clientAuth', '1.3.6.1.5.5.7.3.2'],
  ['codeSigning', '1.3.6.1.5.5.7.3.3'],
  ['id-kp-codeSigning', '1.3.6.1.5.5.7.3.3'],
  ['emailProtection', '1.3.6.1.5.5.7.3.4'],
  ['id-kp-emailProtection', '1.3.6.1.5.5.7.3.4'],
  ['timeStamping', '1.3.6.1.5.5.7.3.8'],
  ['id-kp-timeStamping', '1.3.6.1.5.5.7.3.8'],
  ['OCSPSigning', '1.3.6.1.5.5.7.3.9'],
  ['id-kp-OCSPSigning', '1.3.6.1.5.5.7.3.9'],
  ['id-pkinit-KPKdc', '1.3.6.1.5.2.3.5'],
  ['id-appleExtendedKeyUsage', '1.2.840.113635.100.4.4'],
]);

export const generateExtKeyUsage: ExtensionBuilder = (extension, sources) => {
  // Unlike with key usages, a typed text is itself the name looked up. Two spellings of one
  // purpose give its identifier twice.
  const value = withFixedSource(extension)
    .flatMap((entry) => findValues(entry, entry.value, sources))
    .flatMap((name) => PURPOSES.get(name) ?? [])
    .map((oid) => new ObjectIdentifier({ value: oid }));
  return requestExtension(extension, new Sequence({ value }));
};
