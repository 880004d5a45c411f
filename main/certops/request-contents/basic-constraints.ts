/*
 * Builds the basic constraints extension of a certificate request from a profile's entries.
 * Entries without a value are passed over, so the request asks for an authority's certificate only
 * when an entry says so.
 */
import { Boolean as Asn1Boolean, Integer, Sequence } from 'asn1js';
import { findValues } from './entry-values';
import { parseInteger } from './parse-integer';
import { type ExtensionBuilder, requestExtension, withFixedSource } from './requested-extension';

export const generateBasicConstraints: ExtensionBuilder = (extension, sources) => {
  let isCA = false;
  let pathLength: bigint | undefined;
  for (const entry of withFixedSource(extension)) {
    const [value] = findValues(entry, entry.value, sources);
    if (value === undefined) continue;
    // A fixed "false" in a profile's text form must not ask for an authority's certificate.
    if (entry.name === 'cA') isCA = entry.source !== 'FIXED_VALUE' || value === true || value === 'true';
    if (entry.name === 'pathLenConstraint') pathLength = parseInteger(String(value));
  }
  // A false `cA` is left out, as DER omits default values. The length is compared with undefined
  // because 0 is a valid limit: a true `cA` with "0" gives the bytes 30 06 01 01 FF 02 01 00.
  const value = [
    ...(isCA ? [new Asn1Boolean({ value: true })] : []),
    ...(pathLength === undefined ? [] : [Integer.fromBigInt(pathLength)]),
  ];
  return requestExtension(extension, new Sequence({ value }));
};
