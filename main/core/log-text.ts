/** Members of requests and replies that no log may show, whoever sends them. */
const SECRETS = [
  'pin',
  'newPin',
  'sopin',
  'userOldPin',
  'userNewPin',
  'soUserOldPin',
  'soUserNewPin',
  'passwd',
  'password',
  'passKey',
  'pswd',
  'zippwd',
  'managementKey',
  'accessToken',
  'authorizationCode',
  'codeVerifier',
  'clientSecret',
  'p12Password',
  'pkcs8',
  'exported',
];
/** Members with what stands in a file, or is signed, encrypted or decrypted. */
const CONTENTS = ['datab64', 'base64', 'certs'];
/** Members that hold a request or reply of their own as JSON text. */
const NESTED = ['command', 'result'];

/** The JSON text of a message between windows, clients and the main process, fit for the log. */
export function toLogText(value: unknown): string {
  return JSON.stringify(value, (name, member) => {
    if (CONTENTS.includes(name) || (SECRETS.includes(name) && member)) return '****';
    if (NESTED.includes(name) && typeof member === 'string' && member.startsWith('{'))
      return jsonToLogText(member);
    return member;
  });
}

/** The same for what is JSON text already. Secrets can't be told from the rest in what is none. */
export function jsonToLogText(text: string): string {
  try {
    return toLogText(JSON.parse(text));
  } catch {
    return '****';
  }
}
