import { expect, it } from 'vitest';
import { toLogText } from './log-text';

const SECRET = 'S3cret-in-a-message';

it.each([
  {
    name: 'a PIN change of a window',
    message: { type: 'TokenCommand', userOldPin: SECRET, soUserNewPin: SECRET },
  },
  {
    name: 'a command inside a request',
    message: {
      type: 'Command',
      command: JSON.stringify({ command: '/api/v1/login', parameter: { pin: SECRET } }),
    },
  },
  { name: 'a command that is cut off', message: { command: `{"pin":"${SECRET}` } },
  { name: 'a file and its password', message: { datab64: SECRET, passwd: SECRET, certs: [{ pem: SECRET }] } },
  {
    name: 'proxy settings',
    message: { config: { setting: { proxySettings: { authInfo: { password: SECRET } } } } },
  },
  {
    name: 'names that nobody has listed',
    message: {
      zipPassphrase: SECRET,
      NEW_PIN: SECRET,
      client_secret: SECRET,
      pins: [SECRET],
      userPinHash: SECRET,
    },
  },
  { name: 'a sign-in', message: { code: SECRET, state: 'x', code_verifier: SECRET, idToken: SECRET } },
])('keeps the secret of $name out of the log', ({ message }) => {
  expect(toLogText(message)).not.toContain(SECRET);
});

it('shows what is no secret', () => {
  const message = {
    type: 'Command',
    command: '{"command":"/api/v1/token","parameter":{"id":"HVSWKS-0"}}',
    tokenId: 'HVSWKS-0',
    token: { label: 'Card' },
    mapping: 'a word that only contains "pin"',
    passed: 3,
    pinPolicy: { maxPinLen: 16, pinLastChanged: 'yesterday' },
    allowResetPIN: true,
    error: { code: 'ENOTFOUND' },
  };
  expect(JSON.parse(toLogText(message))).toEqual(message);
});
