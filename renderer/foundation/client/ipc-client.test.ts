import { beforeEach, expect, it, vi } from 'vitest';
import { UserType } from '../../../common/enums';
import { exampleCertificates } from '../../../testbed/harness/example-state';
import type { IPCInvoke } from '../ipc-context';
import { IPCClient } from './ipc-client';
import { IPCException } from './ipc-exception';

beforeEach(() => void vi.spyOn(console, 'debug').mockImplementation(() => {}));

/** A client whose main process gives this reply to every command, and what it was asked. */
function clientFor(reply: object) {
  const asked: { command: string; parameter?: Record<string, unknown> }[] = [];
  const invoke = (async (message: { parameter: { command: string } }) => {
    asked.push(JSON.parse(message.parameter.command));
    return { success: true, data: { result: JSON.stringify(reply) } };
  }) as unknown as IPCInvoke;
  return { client: IPCClient.create(invoke), asked };
}

const reject = (text: string) => async () => {
  throw new Error(text);
};

it.each([
  {
    name: 'a refused command',
    invoke: clientFor({ success: false, error: 'Token locked' }),
    what: 'Token locked',
  },
  { name: 'a failure without words', invoke: clientFor({ success: false, error: '' }), what: '' },
])('throws the text for the user after $name', async ({ invoke: { client }, what }) => {
  const error = await client.login('HVSWKS-0', UserType.USER, '').catch((thrown) => thrown);
  expect(error).toBeInstanceOf(IPCException);
  expect(error).toMatchObject({ where: 'login', what, message: what, code: 1 });
});

it.each([
  {
    name: 'the main process turns the request down',
    invoke: async () => ({ success: false, error: 'no' }),
    what: 'no',
  },
  {
    name: 'the exchange fails',
    invoke: reject('Command not yet implemented'),
    what: 'Command not yet implemented',
  },
])('throws an exception of its own when $name', async ({ invoke, what }) => {
  const client = IPCClient.create(invoke as IPCInvoke);
  await expect(client.getTokens()).rejects.toMatchObject({ name: 'IPCException', where: 'getTokens', what });
  await expect(client.parseFile('AA==')).rejects.toMatchObject({ name: 'IPCException', what });
});

it('passes on the code that tells a lost registration from other failures', async () => {
  const { client } = clientFor({
    success: false,
    error: 'Cannot obtain profiles',
    errorCode: 'UnauthorizedError',
  });
  await expect(client.certProfiles()).rejects.toMatchObject({ code: 'UnauthorizedError' });
});

it('sends no parameter with commands that would mean something else with one', async () => {
  const { client, asked } = clientFor({ success: true, tokens: [], keystores: [], services: [] });
  await client.getTokens();
  await client.refreshTokens();
  await client.reload();
  await client.getKeyStores();
  await client.getServices();
  expect(asked.map((request) => Object.keys(request))).toEqual(Array(5).fill(['command']));
});

it('sends what the user typed as pairs, and an empty list when he typed nothing', async () => {
  const { client, asked } = clientFor({ success: true, result: { success: true } });
  await client.enroll('enroll', 'p1', 'HVSWKS-0', '', new Map([['cn', 'Alice "A"']]), true);
  await client.enroll('open', 'p1');
  await client.renew('renew', 'p1', 'HVSWKS-0', 'c1');
  expect(asked[0]?.parameter).toMatchObject({ nvp: '[["cn","Alice \\"A\\""]]', tncAccepted: true });
  expect(asked[1]?.parameter).toMatchObject({ nvp: '[]', tncAccepted: false });
  expect(asked[2]?.parameter).not.toHaveProperty('nvp');
});

it('refuses an unknown cipher before anything is sent', async () => {
  const { client, asked } = clientFor({ success: true });
  const exported = client.exportCert('HVSWKS-0', 'c1', 'PKCS12', 'secret', [], 'RC2');
  await expect(exported).rejects.toMatchObject({ what: 'Unsupported encAlgo: RC2' });
  expect(asked).toEqual([]);
});

it('answers with the failure of a file that cannot be read, and gives the names of others as maps', async () => {
  const wrong = { success: false, error: 'invalid password', certs: [] };
  await expect(clientFor(wrong).client.parseFile('AA==', 'x')).resolves.toMatchObject(wrong);
  const { client } = clientFor({ success: true, certs: [exampleCertificates[0]] });
  const { certs } = await client.parseFile('AA==');
  expect(certs[0]?.subjectMap.get('OU')).toEqual(['Research', 'Team & Co']);
});

it('turns the names in certificate profiles into maps, but leaves lists of attributes alone', async () => {
  const subject = [{ name: 'commonName', source: 'USER_INPUT' }];
  const certProfile = {
    x509: { subject, issuer: [{ alias: 'CN', value: 'CA' }] },
    policy: { allowedUserGroups: { staff: 'Staff' } },
    hksCerts: [{ subjectMap: { CN: ['Alice'] }, hkwCert: exampleCertificates[0] }],
  };
  const profile = await clientFor({ success: true, certProfile }).client.certProfile('p1');
  expect(profile?.x509.subject).toEqual(subject);
  expect(profile?.policy.allowedUserGroups).toEqual(new Map([['staff', 'Staff']]));
  const [cert] = profile!.hksCerts!;
  expect(cert?.subjectMap).toEqual(new Map([['CN', ['Alice']]]));
  expect(cert?.hkwCert?.issuerMap.get('CN')).toEqual(['Halvern Example CA']);
});

it('writes neither secrets nor replies to the console', async () => {
  const lines: unknown[][] = [];
  for (const method of ['debug', 'log', 'info', 'warn', 'error'] as const) {
    vi.spyOn(console, method).mockImplementation((...line) => void lines.push(line));
  }
  const { client } = clientFor({ success: false, error: 'wrong PIN', managementKey: 'key-4711' });
  await client.resetPIN('YUBIKEY-0', 'so-4711', 'pin-4711', 'label').catch(() => {});
  vi.restoreAllMocks();
  expect(JSON.stringify(lines)).toContain('resetPIN():ENTER');
  expect(JSON.stringify(lines)).not.toContain('4711');
});
