/** Members of messages and options of commands whose names tell that no log may show their values. */

const FRAGMENTS = [
  'pin',
  'pincode',
  'pass',
  'passcode',
  'passkey',
  'passphrase',
  'passwd',
  'password',
  'pswd',
  'pwd',
  'secret',
  'verifier',
];

const toSpellings = (fragment: string) => [
  fragment,
  fragment[0]!.toUpperCase() + fragment.slice(1),
  fragment.toUpperCase(),
];

/** Matches in "sopin", "newPIN", "client_secret" and "pinHash", not in "mapping" or "passed": there the word goes on. */
export const SECRET_FRAGMENT = `(?:${FRAGMENTS.flatMap(toSpellings).join('|')})s?(?![a-z])`;

const SECRET_NAME = new RegExp(SECRET_FRAGMENT);

/** What is known of a secret without being one, such as "pinPolicy" and "maxPinLen". */
const ABOUT_A_SECRET = /(Policy|Quality|Status|Len|Length|Changed|Period|Id)$/;

export function isSecretName(name: string): boolean {
  return SECRET_NAME.test(name) && !ABOUT_A_SECRET.test(name);
}
