/*
 * Writes the issuer, subject and extension rules of a certificate profile in a compact notation,
 * such as E={user.mail, required}. The exported functions walk the lists of the profile and join
 * the results with commas or return them as names; small helpers add the quotes, the origin of a
 * value and the mark for mandatory ones. Nothing is stored, and the input stays unchanged.
 */
import type { ExtensionValue, ProfileExtension } from '../../../common/cert-profile';
import { describeName } from '../../foundation/records/cert-dto';
import type { CertProfile, LocalCert } from '../../foundation/records/cert-profile';

/** Writes the rules of a profile as text. */

const quote = (value: unknown) => `"${value ?? ''}"`;
/**
 * Begins with its own comma, as it is appended directly before the closing brace.
 */
const REQUIRED = ', required';

/** What the profile says of the issuer, else who has issued the certificate. */
export function describeIssuer({ x509 }: CertProfile, issued?: LocalCert): string {
  // Only a missing issuer rule falls back to the certificate; an empty list counts as a rule and
  // gives an empty text.
  if (!x509.issuer) return issued ? describeName(issued.issuerMap) : '';
  return x509.issuer.map(({ alias, value }) => `${alias}=${quote(value)}`).join(', ');
}

export function describeSubject({ x509 }: CertProfile): string {
  return x509.subject
    .map(({ alias, source, sourceField, value, mandatory }) => {
      // A source field takes precedence over a value. Alias "E", source "user" and field "mail"
      // give E={user.mail}; alias "OU", source "fixed" and value "Sales" without a field give
      // OU={fixed="Sales"}.
      const origin = sourceField ? `.${sourceField}` : value ? `=${quote(value)}` : '';
      return `${alias}={${source}${origin}${mandatory ? REQUIRED : ''}}`;
    })
    .join(', ');
}

/** An alternative name is a list, every other extension one line. */
export interface ExtensionText {
  alias: string;
  text: string;
  /**
   * Set for SAN and IAN only, whose text is then just the alias.
   */
  names?: string[];
}

/** `generated` says that the authority makes the value. */
export function describeExtension({ alias, value }: ProfileExtension, generated: string): ExtensionText {
  const join = (describe: (item: ExtensionValue) => unknown) => value.map(describe).join(', ');
  const line = (text: string) => ({ alias, text: `${alias}=${text}` });
  switch (alias) {
    case 'SAN':
    case 'IAN':
      return { alias, text: alias, names: value.map(describeGeneralName) };
    case 'AKI':
    case 'SKI':
      // The items themselves are not read; each one merely yields the placeholder, so two items
      // give it twice.
      return line(join(() => `<${generated}>`));
    case 'Lei':
    case 'LeiRole':
    case 'SidExt':
      return line(join(describeIdentifier));
    case 'KU':
    case 'EKU':
      // Wrapping and flattening treats a single value and a list alike: "a" gives [a], and "a"
      // with "b" gives [a, b].
      return line(`[${join((item) => [item.value].flat().join(', '))}]`);
    case 'BC':
      return line(`[${join((item) => `${item.name}=${item.value}`)}]`);
    default:
      return line(join((item) => item.value));
  }
}

/**
 * An otherName goes by its inner name if it has one, and its pairs are listed in brackets. Inner
 * name "UPN", source "user" and the pair a, b give UPN={user=["a"= "b"]}.
 */
function describeGeneralName({ name, source, sourceField, value, mandatory }: ExtensionValue): string {
  const otherName = typeof value === 'object' ? value : undefined;
  const title = (name === 'otherName' && otherName?.name) || name;
  let content = '';
  if (Array.isArray(otherName?.value)) {
    content = `=[${otherName.value.map((pair) => `${quote(pair.name)}= ${quote(pair.value)}`).join(', ')}]`;
  } else if (value && typeof value === 'string') content = `=${quote(value)}`;
  return `${title}={${originOf({ source, sourceField })}${content}${mandatory ? REQUIRED : ''}}`;
}

/**
 * Differs from a general name in having no title, and in unwrapping an object to its inner value
 * before quoting it.
 */
function describeIdentifier({ source, sourceField, value, mandatory }: ExtensionValue): string {
  const content = typeof value === 'object' ? value.value : value;
  const text = content ? `=${quote(content)}` : '';
  return `{${originOf({ source, sourceField })}${text}${mandatory ? REQUIRED : ''}}`;
}

const originOf = ({ source, sourceField }: Pick<ExtensionValue, 'source' | 'sourceField'>) =>
  sourceField ? `${source}.${sourceField}` : source;
