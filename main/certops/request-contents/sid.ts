/*
 * Writes security identifiers as otherName entries in one sequence. An entry's source gives the
 * text, the pattern checks it, and the entry's description supplies the type id.
 */
import { Sequence } from 'asn1js';
import { octetString } from '../../pkcs11/keys/der';
import { CertReqInfoGenError } from './cert-req-info-gen-error';
import { assertNameSource, findValues } from './entry-values';
import { descriptionOf, otherName } from './other-names';
import { type ExtensionBuilder, requestExtension } from './requested-extension';

export const SID_EXTENSION = '1.3.6.1.4.1.311.25.2';

const SID = /^[A-Za-z0-9-]{1,255}$/;

/** The security identifiers by which Windows maps a certificate to accounts. */
export const generateSid: ExtensionBuilder = (extension, sources) => {
  // There is no entry to blame yet, so the error carries the extension's name.
  if (!extension.value?.length) throw new CertReqInfoGenError('MalformedProfile', extension.name);
  const value = extension.value.flatMap((entry) => {
    const description = descriptionOf(entry);
    const fixed = typeof description?.value === 'string' ? description.value : undefined;
    // Set after the spread to win over the profile's flag: several values from the user's record
    // throw, and typed text isn't split into lines, so a line break fails the pattern.
    const single = { ...assertNameSource(entry, unsupportedSource), multiValue: false };
    return findValues(single, fixed, sources).map((sid) => {
      // Checked once a value exists, so an optional entry without input is skipped, not refused.
      if (!description) throw new CertReqInfoGenError('MalformedProfile', entry.id, entry);
      if (!SID.test(sid)) throw new CertReqInfoGenError('InvalidValue', entry.id, entry);
      return otherName(description.typeId, octetString(Buffer.from(sid)));
    });
  });
  return value.length > 0 ? requestExtension(extension, new Sequence({ value })) : undefined;
};

const unsupportedSource = (source: string) =>
  new CertReqInfoGenError('MalformedProfile', `Unsupported source=${source}`);
