/*
 * Builds the two LEI extensions, each a single PrintableString, from the first value that a
 * profile's entry yields; if several entries yield one, the last of them counts.
 */
import { PrintableString } from 'asn1js';
import { t } from '../../locales';
import { getNonPrintableStrings, isPrintableString } from '../../pki/names';
import { assertSingle, findValues } from './entry-values';
import { type ExtensionBuilder, requestExtension, withFixedSource } from './requested-extension';

export const LEI = '1.3.6.1.4.1.52266.1';
export const LEI_ROLE = '1.3.6.1.4.1.52266.2';

/** ISO 17442. */
const LEI_LENGTH = 20;

/** The Legal Entity Identifier of the user's organisation, or the user's role there. The alias says which. */
export const genLeiLeiRole: ExtensionBuilder = (extension, sources) => {
  const isLei = extension.alias === 'Lei';
  let text = '';
  for (const entry of withFixedSource(extension)) {
    // Several values are let through here so that the first is checked for its characters and
    // length before `assertSingle` applies the entry's real flag. A malformed value is thus
    // reported ahead of a surplus one.
    const values = findValues({ ...entry, multiValue: true }, entry.value, sources);
    if (values.length > 0) text = String(values[0]);
    if (text) assertValid(text, extension.alias, isLei);
    assertSingle(entry, values);
  }
  const oid = isLei ? LEI : LEI_ROLE;
  return requestExtension({ ...extension, oid }, new PrintableString({ value: text }));
};

/**
 * Characters come before length, so a short LEI with an "@" is refused for the "@".
 */
function assertValid(text: string, attr: string, isLei: boolean): void {
  if (!isPrintableString(text)) {
    throw new Error(t('error.invalid-printable-str', { attr, value: getNonPrintableStrings(text) }));
  }
  if (isLei && text.length !== LEI_LENGTH) {
    throw new Error(t('error.invalid-exact-length', { attr, length: LEI_LENGTH }));
  }
}
