/*
 * Checks how a call becomes a command line for the `hvtlsclient` program and how the program's
 * output becomes a value or an error. In most tests the spy on `runCmd` gives a prepared output,
 * so no program starts; where none is prepared, the real `runCmd` runs and `spawn` is replaced
 * below it. The first test depends on its place, since it sets up the proxy of the default
 * session, and the others bring their own proxy or none.
 */
import type { spawn } from 'node:child_process';
import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { defaultSession } from '../../../platform/network';
import { withHeldFiles } from '../../../testbed/harness/held-files';
import { goOn } from '../../core/caller';
import { ConfigManager } from '../../core/config/config-manager';
import { TEMP_DIR } from '../../core/context-utils';
import { libraryFolder } from '../../core/library-paths';
import { IpCache } from '../../core/net/ip-cache';
import { ProxyManager } from '../../core/net/proxy-manager';
import { type CmdResponse, ShellExec } from '../../core/shell-exec';
import { watchLog } from '../../token/log.fixture';
import { HvTlsClient, type TlsClientOptions } from './hv-tls-client';

// Lets `withHeldFiles` make files undeletable for a time, as `holdable` wraps the real functions.
vi.mock(import('node:fs/promises'), async (original) =>
  (await import('../../../testbed/harness/held-files')).holdable(original),
);
vi.stubEnv('NODE_ENV', 'development');
// Repeated before each test because one of them switches to 'lin'.
beforeEach(() => void vi.stubEnv('HKW_PLATFORM', 'mac'));
const lines = watchLog();
/**
 * Without a prepared answer the spy passes the call on to the real method, which the tests that
 * replace `spawn` rely on.
 */
const runCmd = vi.spyOn(ShellExec.getInstance(), 'runCmd');

const key = { token: 'Device keys', cid: 'ab12', pin: 'a pin' };
const headers = new Map([['Accept', 'a: b']]);
/**
 * The program prints one line of JSON with the body in base64. Without a body `JSON.stringify`
 * leaves the property out. The status is `unknown` so that a row can also give a number, which the
 * client doesn't accept.
 */
const respond = (status: unknown, body?: string): CmdResponse => ({
  success: true,
  error: '',
  stdout: JSON.stringify({ status, body: body && Buffer.from(body).toString('base64') }),
});

// Comes first: nothing else may have set up the network yet.
it('gives a proxy no refused password again, but a new one, also when the old one is refused later', async () => {
  const proxies = ProxyManager.getInstance();
  const store = async (password: string) => {
    const customProxy = { type: 'http', server: 'proxy', port: '80', pacFileURL: '' } as const;
    const authInfo = { type: 'basic', userName: 'ann', password } as const;
    ConfigManager.getInstance().update({
      setting: { proxySettings: { type: 'custom', authInfo, customProxy, source: 'config' } },
    });
    // The session has to take over the new settings before it is asked, or it would still resolve
    // the former proxy.
    await proxies.setProxyToSession(defaultSession);
    return proxies.resolveSessionProxy('https://localhost/');
  };
  // Lets a call through the given proxy fail with a refused password, then returns what the
  // session would hand to the next call.
  const refuse = async (proxy: TlsClientOptions['proxy']) => {
    const error = 'The proxy has refused: 407 (net::ERR_INVALID_AUTH_CREDENTIALS)';
    runCmd.mockResolvedValueOnce({ success: false, error, stdout: '' });
    await new HvTlsClient({ host: 'localhost', proxy }).get('/p', headers).catch(() => {});
    return proxies.resolveSessionProxy('https://localhost/');
  };
  const old = await store('old');
  expect(await refuse(old)).not.toHaveProperty('authInfo');
  const latest = await store('new');
  expect(latest).toMatchObject({ authInfo: { password: 'new' } });
  // A call that began with the old password may fail after the new one is stored. Its refusal must
  // not cost the new password, so the session still gives `latest`.
  expect(await refuse(old)).toEqual(latest);
});

it('hands everything to the program as it is, and the body in a file that only the user reads', async () => {
  const authInfo = { type: 'basic', userName: 'ann', password: 'a "b"' } as const;
  const proxy = { type: 'HTTPS', server: 'proxy.example', port: '8443', authInfo } as const;
  let file = '';
  // The file is gone once the call is over, so it is examined while the program would be running.
  // Its path is the last argument.
  runCmd.mockImplementationOnce(async (command) => {
    file = command.at(-1)!;
    // A body of one blank must arrive untrimmed and not pass for a missing one.
    expect(readFileSync(file, 'utf8')).toBe(' ');
    // The mask drops the bits for the file's type; 0o600 leaves reading and writing to the owner
    // alone.
    expect(statSync(file).mode & 0o777).toBe(0o600);
    return respond('200', '{}');
  });
  const options = { ...key, host: 'localhost', chain: '/ca.pem', verbose: true, proxy, port: 8, timeout: 9 };
  expect(await new HvTlsClient(options).post('/a?b', ' ', headers)).toEqual({});
  expect(existsSync(file)).toBe(false);
  const folder = libraryFolder();
  // Arguments go as a list, so the blanks and quotes in 'a pin' and 'a "b"' need no escaping.
  // `--ip` repeats the host name because a proxy is set, which looks names up itself.
  expect(runCmd).toHaveBeenLastCalledWith(
    [
      ...[`${folder}/hvtlsclient`, '--host', 'localhost', '--ip', 'localhost'],
      ...['--token', 'Device keys', '--cid', 'ab12', '--pin', 'a pin', '--port', '8', '--chain', '/ca.pem'],
      ...['--verbose', '--timeout', '9', '--httpsProxyHost', 'proxy.example', '--httpsProxyPort', '8443'],
      ...['--proxyAuthReq', '--proxyUserName', 'ann', '--proxyPassword', 'a "b"'],
      ...['--path', '/a?b', '--method', 'POST', '--header', 'Accept: a: b', '--file', file],
    ],
    expect.objectContaining({
      options: { cwd: folder, env: { OPENSSL_CONF: `${folder}/openssl.cnf`, OPENSSL_MODULES: folder } },
    }),
  );
  // This is the command before it is hidden further down, so the log must mask the PIN but may
  // show the rest.
  expect(lines.join('\n')).toContain('--pin *** --port 8');
  expect(lines.join('\n')).not.toMatch(/a pin|a "b"/);
});

it('leaves no body behind while a virus scanner on Windows holds its file', async () => {
  runCmd.mockResolvedValueOnce(respond('200', '{}'));
  await withHeldFiles(() => new HvTlsClient({ host: 'localhost' }).post('/', '{}', headers));
  // Deleting fails at first while the file is held, so an empty folder shows that the client has
  // tried again.
  expect(readdirSync(TEMP_DIR)).toEqual([]);
});

it('shows PIN and password to nobody who lists the processes', async () => {
  const shell = ShellExec.getInstance() as unknown as { spawn: typeof spawn };
  // Nothing is started, but the spy has noted the arguments by the time it throws.
  const started = vi.spyOn(shell, 'spawn').mockImplementation(() => {
    throw new Error('not here');
  });
  onTestFinished(() => started.mockRestore());
  const authInfo = { type: 'basic', userName: 'ann', password: 'of ann' } as const;
  const proxy = { type: 'HTTP', server: 'proxy.example', port: '80', authInfo } as const;
  const call = new HvTlsClient({ ...key, host: 'localhost', proxy }).get('/', headers);
  await expect(call).rejects.toThrow('not here');
  // Without this the next check would also pass if `spawn` had not been reached at all.
  expect(started).toHaveBeenCalledOnce();
  expect(JSON.stringify(started.mock.calls)).not.toMatch(/a pin|of ann/);
});

it('does not wait for other programs, such as an installer that waits for the user', async () => {
  const shell = ShellExec.getInstance();
  let finish = () => {};
  const installed = new Promise<void>((resolve) => {
    finish = resolve;
  });
  const started = vi.spyOn(shell as unknown as { spawn: typeof spawn }, 'spawn').mockImplementation(() => {
    throw new Error('not here');
  });
  // Holds the lock that other commands queue for until `finish` is called. If the call waited for
  // it too, 'not here' would not come and the test would run out of time.
  const installer = shell.lock.acquire('SHELL_EXEC_LOCK', () => installed);
  // Returning the promise makes Vitest wait until the lock is free again, so that it doesn't reach
  // into the next test.
  onTestFinished(() => {
    started.mockRestore();
    finish();
    return installer;
  });
  await expect(new HvTlsClient({ host: 'localhost' }).get('/', headers)).rejects.toThrow('not here');
});

it('names neither proxy nor key nor limits that there are none of', async () => {
  runCmd.mockResolvedValueOnce(respond('200', '[]'));
  const proxy: TlsClientOptions['proxy'] = { type: 'DIRECT', server: '', port: '' };
  await new HvTlsClient({ host: 'localhost', proxy, chain: '', timeout: 0 }).get('/', new Map());
  const [command] = runCmd.mock.lastCall!;
  // The first three entries are the program, `--host` and its value. An empty `chain`, a `timeout`
  // of 0 and a DIRECT proxy must each leave no option behind.
  expect(command.slice(3)).toEqual(['--ip', expect.any(String), '--path', '/', '--method', 'GET']);
});

it('calls a host by its IPv6 address, which stands in brackets', async () => {
  runCmd.mockResolvedValueOnce(respond('200', '[]'));
  await new HvTlsClient({ host: '[::1]' }).get('/', headers);
  // The brackets belong to the notation in a URL; both options get the bare address.
  expect(runCmd.mock.lastCall![0].slice(1, 5)).toEqual(['--host', '::1', '--ip', '::1']);
});

it('leaves names to the proxy, and asks no name server, which may be silent', async () => {
  runCmd.mockResolvedValueOnce(respond('200', '[]'));
  const host = 'no.such.name.invalid';
  const proxy = { type: 'HTTP', server: 'proxy', port: '8080' } as const;
  const lookup = vi.spyOn(IpCache, 'get');
  onTestFinished(() => lookup.mockRestore());
  await new HvTlsClient({ host, proxy }).get('/', headers);
  expect(lookup).not.toHaveBeenCalled();
  expect(runCmd.mock.lastCall![0].slice(1, 5)).toEqual(['--host', host, '--ip', host]);
  // Without a proxy the name is looked up here. Names under '.invalid' are reserved and never
  // resolve, so the call fails before it needs a second prepared answer.
  await expect(new HvTlsClient({ host }).get('/', headers)).rejects.toThrow('ENOTFOUND');
});

it('lets its caller end the program', async () => {
  const control = new AbortController();
  // The signal isn't passed to the client but comes from the surrounding `goOn`. It is aborted
  // while the command runs; if it didn't reach `options.abort`, the answer would be a 200 and the
  // call would succeed.
  runCmd.mockImplementationOnce(async (_, { options } = {}) => {
    control.abort();
    return options?.abort?.aborted ? { success: false, error: 'ended', stdout: '' } : respond('200', '[]');
  });
  const call = goOn({ stop: control.signal }, () => new HvTlsClient({ host: 'localhost' }).get('/', headers));
  await expect(call).rejects.toThrow('ended');
});

// Token, `cid` and PIN come together or not at all. The constructor checks this, so the error is
// thrown at once and not through a promise.
it.each([
  { given: { token: 'a' }, error: 'cid is required when token is specified' },
  { given: { token: 'a', cid: 'b' }, error: 'pin is required when token is specified' },
  { given: { cid: 'b', pin: 'c' }, error: 'token is required when cid is specified' },
  { given: { pin: 'c' }, error: 'token is required when pin is specified' },
])('refuses $given alone', ({ given, error }) => {
  expect(() => new HvTlsClient({ host: 'localhost', ...given })).toThrow(error);
});

it('refuses to work on Linux', () => {
  vi.stubEnv('HKW_PLATFORM', 'lin');
  expect(() => new HvTlsClient({ host: 'localhost' })).toThrow('Linux not supported');
});

describe('says what went wrong when', () => {
  const failed = (status: number) =>
    `Request failed with status ${status}. If the problem persists, contact your administrator for assistance.`;
  // The outer service wraps the answer of the one behind it as a text. That text may be JSON or
  // plain words, and its reason goes before 'outer'.
  const nested = (text: string) => JSON.stringify({ ext_response_body: text, message: 'outer' });

  // Some rows look like successes and still must fail: a body of `false` counts as no result, and
  // the number 200 isn't the text '200'. A page of HTML with status 200 is told apart from JSON
  // that is cut off, since the advice differs.
  it.each<{ name: string; response: CmdResponse; error: string }>([
    {
      name: 'the clock of this computer is wrong',
      response: {
        success: false,
        error: 'localhost has not answered: CERT_NOT_YET_VALID (net::ERR_CERT_DATE_INVALID)',
        stdout: '',
      },
      error:
        'The certificate of server host "localhost" is not valid today. Check the date and time of this computer. If they are right, contact your administrator for assistance.',
    },
    {
      name: 'the program has a reason',
      response: { success: false, error: 'CKR_PIN_INCORRECT', stdout: '' },
      error: 'CKR_PIN_INCORRECT',
    },
    {
      name: 'the program has none',
      response: { success: false, error: '', stdout: '' },
      error:
        'An error occurred while executing the hvtlsclient command. Please check the logs for more details.',
    },
    {
      name: 'the output is cut off',
      response: { success: true, error: '', stdout: '{"status":"200","bo' },
      error: 'Cannot parse server response as JSON',
    },
    {
      name: 'the body is cut off',
      response: respond('200', '{"a":'),
      error: 'Cannot parse server response as JSON',
    },
    {
      name: 'a hotel answers in place of the service',
      response: respond('200', '\n<html>'),
      error: expect.stringMatching(/^Something else has answered in place of server host "localhost"/),
    },
    {
      name: 'a gateway answers in place of the service',
      response: respond('503', '<html>'),
      error: 'Service unavailable. If the problem persists, contact your administrator for assistance.',
    },
    {
      name: 'a firewall of this computer is in the way',
      response: { success: false, error: 'connect EACCES (net::ERR_NETWORK_ACCESS_DENIED)', stdout: '' },
      error: expect.stringMatching(/your firewall settings\.$/),
    },
    { name: 'there is no body', response: respond('200'), error: 'Host returned no result' },
    { name: 'the body is false', response: respond('200', 'false'), error: 'Host returned no result' },
    { name: 'the status is a number', response: respond(200, '{}'), error: failed(200) },
    {
      name: 'the service is down',
      response: respond('503'),
      error: 'Service unavailable. If the problem persists, contact your administrator for assistance.',
    },
    {
      name: 'there is nothing here',
      response: respond('404'),
      error: 'Server content not found. If the problem persists, contact your administrator for assistance.',
    },
    { name: 'the service says why', response: respond('401', '{"message":"why"}'), error: 'why' },
    { name: 'the service calls it an error', response: respond('500', '{"error":"why"}'), error: 'why' },
    { name: 'the service says something else', response: respond('500', '{"a":1}'), error: failed(500) },
    {
      name: 'a service behind it says why',
      response: respond('500', nested('{"errors":[{"message":"inner"},{"message":"b"}]}')),
      error: 'inner',
    },
    { name: 'a service behind it says it in words', response: respond('500', nested('why')), error: 'why' },
  ])('$name', async ({ response, error }) => {
    runCmd.mockResolvedValueOnce(response);
    const call = new HvTlsClient({ host: 'localhost' }).get('/p', headers);
    // Compares the whole message, where `toThrow` with a text would be content with a part of it.
    // It also lets a row give a pattern in place of a text.
    await expect(call).rejects.toMatchObject({ message: error });
  });
});

it.each([
  { isAnnounced: true, error: /enter it in the proxy settings as a custom proxy/ },
  { isAnnounced: false, error: /^Tunnel connection failure/ },
])('says what helps when a proxy wants a log-in and is announced: $isAnnounced', async (row) => {
  const stderr = 'The proxy has refused: 407 (net::ERR_PROXY_AUTH_REQUESTED)';
  runCmd.mockResolvedValueOnce({ success: false, error: stderr, stdout: '' });
  // The same 407 gets two texts: for an announced proxy the advice is to enter it as a custom one,
  // otherwise the plain failure of the tunnel is reported.
  vi.spyOn(defaultSession, 'isAnnounced').mockReturnValueOnce(row.isAnnounced);
  const proxy = { type: 'HTTP', server: 'proxy', port: '80' } as const;
  await expect(new HvTlsClient({ host: 'localhost', proxy }).get('/p', headers)).rejects.toThrow(row.error);
});
