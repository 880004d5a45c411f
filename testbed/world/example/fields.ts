/*
 * Expands short calls into the full subject attributes and extensions that a profile record holds.
 * A rule pairs an alias with a source made by `fromUser` or `fixed`; names and OIDs come from
 * tables, and whatever the caller gives wins over the defaults.
 */
import type { ExtensionValue, ProfileExtension, SubjectAttribute } from '../../../common/cert-profile';
import { RFC4519Style } from '../../../common/name-attributes';

/** Writes the rules of profiles: short here, whole in the record. */

const LABELS = {
  CN: 'Common name',
  O: 'Organization',
  OU: 'Organizational unit',
  EmailAddress: 'Email address',
  SerialNumber: 'Serial number',
  Title: 'Title',
  GivenName: 'Given name',
  Uid: 'User ID',
  Description: 'Description',
} as const;

export function subject(
  alias: keyof typeof LABELS,
  rule: Pick<SubjectAttribute, 'source'> & Partial<SubjectAttribute>,
): SubjectAttribute {
  const name = LABELS[alias];
  // "Email address" becomes `email-address`. The id follows from the label, so rewording a label
  // changes the id.
  const id = name.toLowerCase().replaceAll(' ', '-');
  // Mandatory unless the rule says otherwise, the opposite of the values in `extension`.
  return { id, name, alias, oid: RFC4519Style[alias].oid, type: 'UTF8String', mandatory: true, ...rule };
}

export const fromUser = (sourceField: string) => ({ source: 'USER_INFO', sourceField }) as const;
export const fixed = (value: string) => ({ source: 'FIXED_VALUE', value }) as const;

export const commonName = subject('CN', fromUser('name'));
export const email = subject('EmailAddress', { ...fromUser('email'), type: 'IA5String' });
export const organization = subject('O', fixed('Example'));

const EXTENSIONS = {
  KU: ['2.5.29.15', 'keyUsage'],
  EKU: ['2.5.29.37', 'extKeyUsage'],
  BC: ['2.5.29.19', 'basicConstraints'],
  SAN: ['2.5.29.17', 'subjectAltName'],
  IAN: ['2.5.29.18', 'issuerAltName'],
  SidExt: ['1.3.6.1.4.1.311.25.2', 'securityIdentifierExtension'],
  Lei: ['1.3.6.1.4.1.52266.1', 'leiExtension'],
  LeiRole: ['1.3.6.1.4.1.52266.2', 'roleExtension'],
} as const;

export function extension(
  alias: keyof typeof EXTENSIONS,
  ...values: (Pick<ExtensionValue, 'name' | 'source'> & Partial<ExtensionValue>)[]
): ProfileExtension {
  const [oid, name] = EXTENSIONS[alias];
  // Numbered from 1 in the order given: the second value of `SAN` gets the id `san-2`. Reordering
  // values therefore moves their ids.
  const value = values.map((each, i) => ({
    id: `${alias.toLowerCase()}-${i + 1}`,
    mandatory: false,
    ...each,
  }));
  // Key usage and basic constraints are critical; the other extensions of the table are not.
  return { oid, name, alias, critical: alias === 'KU' || alias === 'BC', value };
}

/**
 * Two names give two values, `ku-1` and `ku-2`, both called `keyUsage`; the usage itself is in
 * `value`.
 */
export const keyUsage = (...names: string[]) =>
  extension('KU', ...names.map((value) => ({ name: 'keyUsage', ...fixed(value) })));
export const purposes = (...names: string[]) =>
  extension('EKU', ...names.map((value) => ({ name: 'extKeyUsage', ...fixed(value) })));

export const UPN = { typeId: '1.3.6.1.4.1.311.20.2.3', name: 'UPN', type: 'UTF8String' };
export const SID = { typeId: '1.3.6.1.4.1.311.25.2.1', name: 'SID', type: 'OctetString' };
