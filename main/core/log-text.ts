import { isSecretName } from './secret-names';

/** Secrets whose names don't tell it. */
const SECRETS = ['authorizationCode', 'managementKey', 'pkcs8', 'exported'];
/** Members with what stands in a file, or is signed, encrypted or decrypted. */
const CONTENTS = ['datab64', 'base64', 'certs'];
/** Members that hold a request or reply of their own as JSON text. */
const NESTED = ['command', 'result'];

/** The JSON text of a message between windows, clients and the main process, fit for the log. */
export function toLogText(value: unknown): string {
  return JSON.stringify(value, function (this: object, name, member) {
    if (CONTENTS.includes(name) || isSecret(name, member, this)) return '****';
    if (NESTED.includes(name) && typeof member === 'string' && member.startsWith('{'))
      return jsonToLogText(member);
    return member;
  });
}

function isSecret(name: string, member: unknown, holder: object): boolean {
  if (!member || typeof member === 'boolean') return false;
  if (SECRETS.includes(name) || isSecretName(name)) return true;
  if (typeof member !== 'string') return false;
  // The program's own tokens are records. An error has a code too, but the one of a sign-in comes with its state.
  return /token$/i.test(name) || (name === 'code' && 'state' in holder);
}

/** The same for what is JSON text already. Secrets can't be told from the rest in what is none. */
export function jsonToLogText(text: string): string {
  try {
    return toLogText(JSON.parse(text));
  } catch {
    return '****';
  }
}
