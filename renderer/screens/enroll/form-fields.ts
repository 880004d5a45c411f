import type { TFunction } from 'i18next';
import type { ExtensionValue, OtherNameValue, SubjectAttribute } from '../../../common/cert-profile';
import type { UserInfo } from '../../../common/user-info';
import type { CertProfile } from '../../foundation/records/cert-profile';
import { isEmailList } from './email-list';

/** Under this name the main process finds whom the web service shall write to. */
const REQUESTOR_EMAIL_ID = 'requestor-email';

const SHOWN_SOURCES = ['USER_INPUT', 'FIXED_VALUE', 'USER_INFO'] as const;
const SHOWN_EXTENSIONS = [
  'subjectAltName',
  'issuerAltName',
  'securityIdentifierExtension',
  'leiExtension',
  'roleExtension',
];

const EMAIL_ADDRESS = '1.2.840.113549.1.9.1';
/** UPN, GUID and SID: their values are single texts. */
const TEXT_NAMES = ['1.3.6.1.4.1.311.20.2.3', '1.3.6.1.4.1.311.25.1', '1.3.6.1.4.1.311.25.2.1'];

/** A field of the enrollment form. */
export interface FormField {
  /** Under it the main process finds what the user typed. */
  id: string;
  elementId: string;
  label: string;
  source: (typeof SHOWN_SOURCES)[number];
  isMandatory: boolean;
  isMultiValue: boolean;
  /** What the profile or the user's record says. */
  value?: string;
  /** Of the user's record, before it became one text. */
  userValue?: string | string[];
  /** Gives the key of an error's text. Only what must be filled in is checked. */
  check?(text: string): string | undefined;
  /** The user's security identifier can be looked up. */
  isSid?: boolean;
  /** Part of a name that the profile describes itself. The terms don't lock it. */
  isCustom?: boolean;
}

const checkEmails = (text: string) => (isEmailList(text) ? undefined : 'enroll.invalid-email');
const checkNumber = (text: string) => (Number.isNaN(Number(text)) ? 'enroll.invalid-number' : undefined);

/** The fields that the profile asks for, in its order. */
export function getFormFields(
  { policy, x509 }: CertProfile,
  userInfo: UserInfo | undefined,
  t: TFunction,
): FormField[] {
  const fields: FormField[] = [];
  if (policy.requireRequestorEmail) {
    fields.push({
      id: REQUESTOR_EMAIL_ID,
      elementId: 'requestor-email-input',
      label: t('enroll.requestor-email'),
      source: 'USER_INPUT',
      isMandatory: true,
      isMultiValue: false,
      check: checkEmails,
    });
  }
  for (const attribute of x509.subject) {
    if (!isShown(attribute)) continue;
    fields.push({
      ...commonParts(attribute, attribute.value, userInfo),
      id: attribute.id,
      elementId: `subjDn-input-${attribute.id}`,
      label: t(`subjDn.${attribute.oid}`, { ns: 'cert', defaultValue: attribute.name }),
      check: attribute.oid === EMAIL_ADDRESS ? checkEmails : undefined,
    });
  }
  for (const extension of x509.extensions) {
    if (!SHOWN_EXTENSIONS.includes(extension.name)) continue;
    for (const entry of extension.value) {
      if (isShown(entry)) fields.push(...extensionFields(extension.name, entry, userInfo, t));
    }
  }
  return fields;
}

type Shown<Entry> = Entry & Pick<FormField, 'source'>;

const isShown = <Entry extends SubjectAttribute | ExtensionValue>(entry: Entry): entry is Shown<Entry> =>
  (SHOWN_SOURCES as readonly string[]).includes(entry.source);

function commonParts(
  {
    source,
    sourceField = '',
    mandatory = false,
    multiValue = false,
  }: Shown<SubjectAttribute | ExtensionValue>,
  fixedValue: string | undefined,
  userInfo: UserInfo | undefined,
) {
  const userValue = source === 'USER_INFO' ? userInfo?.getValue(sourceField) : undefined;
  return {
    source,
    isMandatory: mandatory,
    isMultiValue: multiValue,
    userValue,
    value: source === 'FIXED_VALUE' ? fixedValue : [userValue ?? []].flat().join(multiValue ? '\n' : ','),
  };
}

function extensionFields(
  extensionName: string,
  entry: Shown<ExtensionValue>,
  userInfo: UserInfo | undefined,
  t: TFunction,
): FormField[] {
  const otherName = typeof entry.value === 'object' ? entry.value : undefined;
  const fixedValue = otherName ? otherName.value : entry.value;
  const common = commonParts(entry, Array.isArray(fixedValue) ? '' : String(fixedValue ?? ''), userInfo);
  if (otherName && !TEXT_NAMES.includes(otherName.typeId)) {
    return customValues(otherName).map(({ id, name, type, value }) => ({
      ...common,
      id,
      elementId: id,
      label: name,
      value: entry.source === 'FIXED_VALUE' ? value : '',
      check: type === 'INTEGER' ? checkNumber : undefined,
      isCustom: true,
    }));
  }
  return [
    {
      ...common,
      id: entry.id,
      elementId: `ext-input-${entry.id}`,
      label: extensionLabel(extensionName, entry, otherName, t),
      check: entry.name === 'rfc822Name' ? checkEmails : undefined,
      isSid: entry.name === 'securityIdentifier' && entry.source === 'USER_INPUT',
    },
  ];
}

const customValues = ({ value }: OtherNameValue) => (Array.isArray(value) ? value : []);

function extensionLabel(
  extensionName: string,
  { name }: ExtensionValue,
  otherName: OtherNameValue | undefined,
  t: TFunction,
): string {
  const isIssuerName = extensionName.toLowerCase() === 'issueraltname';
  const isGeneralName = isIssuerName || extensionName.toLowerCase() === 'subjectaltname';
  const label =
    name === 'otherName' && otherName
      ? t(`ext.generalNames.otherName.${otherName.typeId}`, { ns: 'cert', defaultValue: otherName.name })
      : t(`ext.${isGeneralName ? 'generalNames.' : ''}${name}`, { ns: 'cert', defaultValue: name });
  return isIssuerName ? `${t('ext.issuerAltName', { ns: 'cert' })} - ${label}` : label;
}

/** As it goes into the certificate: texts are often pasted with a blank around them. */
export function trimInputs(typed: ReadonlyMap<string, string>): Map<string, string> {
  const trimLines = (text: string) => text.trim().replace(/\s*\n\s*/g, '\n');
  return new Map([...typed].map(([id, text]) => [id, trimLines(text)]));
}

const isBlank = (text = '') => text.trim() === '';

/** Whether the user has typed all that he must. What the profile or his record lack shows only when he submits. */
export function isFilledIn(fields: readonly FormField[], typed: ReadonlyMap<string, string>): boolean {
  return fields.every(
    ({ id, source, isMandatory }) => source !== 'USER_INPUT' || !isMandatory || !isBlank(typed.get(id)),
  );
}

/** Keys of the errors' texts, by field id. */
export function findFormErrors(
  fields: readonly FormField[],
  typed: ReadonlyMap<string, string>,
): Map<string, string> {
  const errors = new Map<string, string>();
  for (const field of fields) {
    const error = findError(field, typed.get(field.id));
    if (error) errors.set(field.id, error);
  }
  return errors;
}

function findError(field: FormField, text = ''): string | undefined {
  const { source, isMandatory, isMultiValue, userValue, check } = field;
  switch (source) {
    case 'FIXED_VALUE':
      return undefined;
    case 'USER_INPUT':
      if (!isMandatory) return undefined;
      return isBlank(text) ? 'input.required' : check?.(text);
    case 'USER_INFO':
      if (isMandatory && !userValue?.length) return 'enroll.user-info-required';
      return !isMultiValue && Array.isArray(userValue) && userValue.length > 1
        ? 'enroll.user-info-multi-for-single'
        : undefined;
  }
}
