/*
 * Drives the commands of the local API through its handler, against a software key store that
 * starts out empty. The first group is one continuous story: its tests share a token and a
 * certificate, and the login state and the PIN carry over from one to the next, so they must run
 * in order. The tables after it send incomplete, unknown or odd requests and expect either a reply
 * or a rejection. Log lines are gathered from the start down to the silly level, and the closing
 * hook searches them for secrets.
 */
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import { UserType } from '../../common/enums';
import { configure, keyStore } from '../../testbed/harness/key-stores';
import { PIN, SO_PIN, typePins } from '../../testbed/harness/tokens';
import { issuePostQuantum, toDer } from '../../testbed/world/certificates';
import { CertManager } from '../certops/cert-manager';
import { Logger } from '../core/logger';
import { AppContext } from '../shell/app-context';
import { connectLocalApi } from '../shell/connect-localapi';
import { connectTokens } from '../shell/connect-tokens';
import { openssl, writeFile } from '../token/ops/keys.fixture';
import { tokenHooks } from '../token/token-hooks';
import { TokenManager } from '../token/token-manager';
import { TokenMgmtService } from '../token/token-mgmt-service';
import { APIHandler } from './api-handler';
import { ServiceManager } from './service-manager';

// Vitest hoists this call above the imports, so the modules imported here already get the library
// from the harness.
vi.mock(import('../../platform/cryptoki/load'), async (original) =>
  (await import('../../testbed/harness/load-from-sources')).loadFromSources(original),
);
vi.stubEnv('NODE_ENV', 'development');
vi.stubEnv('HKW_PLATFORM', 'mac');

const NEW_PIN = 'newer-user-9012';
const PASSWORD = 'file-pass-4711';
const MESSAGE = 'The quick brown fox signs the lazy contract.';
/**
 * Sent as a PIN of the wrong type further down, so that a number in a request is searched for in
 * the log as well as text.
 */
const NUMBER = 60718293;
/**
 * Values that must not show up in the log, neither plain nor in base64. The position matters: the
 * key store below takes its pin from index 4.
 */
const SECRETS = [PIN, SO_PIN, NEW_PIN, PASSWORD, 'wrong-5678', String(NUMBER)];

const managers = [TokenManager, CertManager, ServiceManager].map((owner) => owner.getInstance());
const lines: string[] = [];

/** The reply as a window or a client gets it. */
async function run(command: string, parameter?: unknown) {
  const reply = await APIHandler.getInstance().handle(`/api/v1/${command}`, parameter);
  // The round trip through JSON drops undefined members and turns dates into text, so the tests
  // compare what is left after transport.
  return JSON.parse(JSON.stringify(reply));
}

const toBase64 = (text: string | Uint8Array) => Buffer.from(text).toString('base64');

beforeAll(async () => {
  // Set before the managers start, so that the lines of their start are searched too.
  Logger.getInstance().setTarget({ level: 'silly', write: (_level, _name, line) => lines.push(line) });
  AppContext.create();
  connectTokens();
  connectLocalApi();
  typePins();
  // SECRETS[4] is 'wrong-5678'. As the configured pin of the store it must stay out of the log,
  // and the 'keystore' row below expects an empty pin in its place.
  configure(keyStore('HVSWKS', '', { type: 'SWToken', removable: false, pin: SECRETS[4] }));
  for (const manager of managers) await manager.start();
});

afterAll(async () => {
  // Stopped in the reverse order of their start, and before the lines are joined, so the search
  // covers the shutdown as well.
  for (const manager of managers.toReversed()) await manager.stop();
  const text = lines.join('\n');
  // Shows that lines were gathered at all; with an empty log the negative checks below would pass
  // without proving anything.
  expect(text).toContain('handle():ENTER /api/v1/login');
  for (const secret of [...SECRETS, MESSAGE]) {
    expect(text).not.toContain(secret);
    // Requests carry files and messages in base64, so a logged parameter could give a secret away
    // in that form.
    expect(text).not.toContain(toBase64(secret));
  }
});

describe('From an empty home', () => {
  let tokenId: string;
  // Filled by the second test, as tokenId is by the first. A later test that runs alone finds both
  // undefined.
  let certificate: { id: string; spkiHash: string; thumbprintSha256: string; pem: string };

  it('offers a token, initialises it and lets in only who knows the PIN', async () => {
    const { tokens, ...reply } = await run('token');
    expect(reply).toEqual({ success: true, command: '/api/v1/token', error: '' });
    expect(tokens).toMatchObject([{ status: 'UNINITIALIZED', keyStoreId: 'HVSWKS' }]);

    const request = { tokenId: tokens[0].id, sopin: SO_PIN, pin: PIN, label: 'Halvern Vaultline' };
    const made = await run('initToken', request);
    expect(made).toEqual({
      success: true,
      command: '/api/v1/initToken',
      error: '',
      tokenId: expect.any(String),
    });
    // Taken from the reply and not from the first listing, since the later requests must name the
    // token as it is after initialisation.
    tokenId = made.tokenId;
    expect((await run('token', { tokenId })).tokens).toMatchObject([{ id: tokenId, status: 'ACTIVE' }]);

    const login = { tokenId, userType: UserType.USER };
    expect(await run('login', { ...login, pin: 'wrong-5678' })).toMatchObject({ success: false });
    expect(await run('verifypin', { tokenId, pin: 'wrong-5678' })).toMatchObject({ success: false });
    // Checking the PIN must not open a session: the login after it still succeeds, which it would
    // not if the user were logged in already.
    expect(await run('verifypin', { tokenId, pin: PIN })).toMatchObject({ success: true });
    const done = { success: true, command: '/api/v1/login', error: '' };
    expect(await run('login', { ...login, pin: PIN })).toEqual(done);
    // The same correct PIN is refused now, because the user is logged in.
    expect(await run('login', { ...login, pin: PIN })).toMatchObject({ success: false });
    expect((await run('token')).tokens).toMatchObject([{ loginUser: UserType.USER }]);
  });

  it('makes a key, takes its certificate and finds it again', async () => {
    const request = { tokenId, format: 'PKCS10', keySize: 2048, sigAlgo: 'sha256WithRsaEncryption' };
    const { csr, ...reply } = await run('generate', {
      ...request,
      keyType: 'RSASSA-PKCS1-v1_5',
      extractable: true,
    });
    expect(reply).toEqual({ success: true, command: '/api/v1/generate', error: '' });

    // Empty files that only supply paths; openssl writes the key and the certificate of a
    // throwaway authority into them.
    const [caKey, ca] = [writeFile(''), writeFile('')];
    openssl('req', '-x509', '-newkey', 'rsa:2048', '-nodes', '-keyout', caKey, '-out', ca, '-subj', '/CN=CA');
    const requestFile = writeFile(Buffer.from(csr, 'base64'));
    // Serial 7 comes back as '07' in the listing below and in the parsed export.
    const signer = ['-CA', ca, '-CAkey', caKey, '-set_serial', '7'];
    const issued = openssl('x509', '-req', '-inform', 'DER', '-in', requestFile, ...signer);
    // openssl prints PEM here, so the member holds base64 around a text that is base64 inside its
    // own armour.
    const file = { tokenId, format: 'X509', datab64: toBase64(issued), importCA: false };
    const imported = { success: true, command: '/api/v1/importCert', error: '', warning: '' };
    // Without an implementation of its own the spy still calls the real function; it only counts
    // that one import tells the windows once.
    const tellWindows = vi.spyOn(tokenHooks, 'sendToWindows');
    expect(await run('importCert', file)).toEqual(imported);
    expect(tellWindows).toHaveBeenCalledOnce();

    [certificate] = (await run('certificate')).certificates;
    expect(certificate).toMatchObject({ tokenId, privateKey: true, serial: '07' });
    const { id, spkiHash, thumbprintSha256 } = certificate;
    // Each criterion finds the certificate on its own. The last pair shows that an id is enough
    // even when the token beside it is unknown.
    for (const wanted of [{ id }, { spkiHash }, { tokenId }, { id, tokenId: 'unknown' }]) {
      expect((await run('certificate', wanted)).certificates).toMatchObject([{ thumbprintSha256 }]);
    }
    expect(CertManager.getInstance().getCertByThumbPrintSha256(thumbprintSha256)?.id).toBe(id);
  });

  it('signs, encrypts and decrypts with it', async () => {
    const key = { tokenId, certId: certificate.id };
    const sigAlgo = 'sha256WithRsaEncryption';
    const data = { sigAlgo, format: 'RSASSA-PKCS1-v1_5', datab64: toBase64(MESSAGE) };
    const { datab64: signature } = await run('sign', { ...key, ...data });
    // The pem member is decoded and then read as DER: it carries bare base64 without the BEGIN and
    // END lines.
    const publicKey = writeFile(
      openssl('x509', '-inform', 'DER', '-in', writeFile(Buffer.from(certificate.pem, 'base64')), '-pubkey'),
    );
    const files = ['-signature', writeFile(Buffer.from(signature, 'base64')), writeFile(MESSAGE)];
    // Verified by openssl with the public key from the certificate, so an error shared by signing
    // and checking code can't hide.
    expect(String(openssl('dgst', '-sha256', '-verify', publicKey, ...files))).toContain('Verified OK');

    // The blank and the full stop are not base64. Such data must be refused, not decoded in part
    // and signed.
    expect(await run('sign', { ...key, ...data, datab64: 'I promise.' })).toMatchObject({ success: false });

    const padding = { paddingType: 'RSAES-OAEP', hashAlgo: 'SHA256' };
    const encrypted = await run('encrypt', { ...key, ...padding, datab64: toBase64(MESSAGE) });
    // The encrypted text goes straight back in with the same padding members; both calls have to
    // agree on them.
    const decrypted = await run('decrypt', { ...key, ...padding, datab64: encrypted.datab64 });
    expect(decrypted).toEqual({
      success: true,
      command: '/api/v1/decrypt',
      error: '',
      datab64: toBase64(MESSAGE),
    });
  });

  it('exports the key in a file that only its password opens', async () => {
    const request = { tokenId, certId: certificate.id, format: 'PKCS12', passwd: PASSWORD };
    // The name of the cipher is compared with its case: the capital form further down is accepted.
    const refused = await run('exportCert', { ...request, encAlgo: 'aes-256-cbc' });
    expect(refused).toMatchObject({ success: false, error: 'Invalid encAlgo', exported: '' });
    // The earlier request had a password and failed on the cipher; this one has no cipher and
    // fails on the empty password.
    const open = await run('exportCert', { ...request, passwd: '' });
    expect(open).toMatchObject({
      success: false,
      error: expect.stringContaining('Password not'),
      exported: '',
    });
    const { exported, error } = await run('exportCert', { ...request, encAlgo: 'AES-256-CBC' });
    expect(error).toBe('');
    // The file holds the private key, so not even its beginning may appear in the log of the
    // reply.
    expect(lines.join('\n')).not.toContain(exported.slice(0, 40));

    const read = { command: '/api/v1/parseFile', pkcs8: '', certs: [] };
    expect(await run('parseFile', { datab64: exported })).toEqual({
      ...read,
      success: false,
      error: 'Password not provided for PKCS12/GLCK or Unknown Format',
      type: '',
    });
    // With a wrong password the type is still told, whereas the request without any password got
    // an empty one.
    expect(await run('parseFile', { datab64: exported, password: 'wrong-5678' })).toMatchObject({
      ...read,
      success: false,
      type: 'PKCS12',
    });
    const opened = await run('parseFile', { datab64: exported, password: PASSWORD });
    expect(opened).toMatchObject({ success: true, type: 'PKCS12', certs: [{ serial: '07' }] });
    // Needed before the search below: every text contains the empty string, so an empty key would
    // make that check fail for a misleading reason.
    expect(opened.pkcs8).not.toBe('');
    // The end is searched, since the beginning of a PKCS#8 key is a header that keys of the same
    // type and size share.
    expect(lines.join('\n')).not.toContain(opened.pkcs8.slice(-40));
  });

  it('deletes the certificate, changes the PIN and logs out', async () => {
    const { id } = certificate;
    const deleted = { success: true, command: '/api/v1/deleteCert', error: '' };
    // The wrong token must leave the certificate in place, which the successful deletion below
    // depends on.
    expect(await run('deleteCert', { certId: id, tokenId: 'X-0' })).toMatchObject({ success: false });
    // The function may still be spied on from the import test. Clearing the calls makes the count
    // below cover this deletion alone.
    const tellWindows = vi.spyOn(tokenHooks, 'sendToWindows').mockClear();
    expect(await run('deleteCert', { certId: id })).toEqual(deleted);
    expect(tellWindows).toHaveBeenCalledOnce();
    expect(await run('deleteCert', { certId: id })).toMatchObject({ error: 'Not found cert by certId' });
    // Listing without a criterion succeeds even when nothing is left; an empty list is an error
    // only for a search.
    expect(await run('certificate')).toMatchObject({ success: true, certificates: [] });

    expect(await run('logout', { tokenId, userType: UserType.USER })).toMatchObject({ success: true });
    // The logout before has ended the session, so there is none left to close.
    expect(await run('logout', { tokenId })).toMatchObject({ error: 'No active login session.' });
    const change = { tokenId, pin: PIN, newPin: NEW_PIN };
    expect(await run('changepin', change)).toMatchObject({ success: true });
    // The repeated request still gives the old PIN as the current one, which no longer holds.
    expect(await run('changepin', change)).toMatchObject({ success: false });
    expect(await run('verifypin', { tokenId, pin: NEW_PIN })).toMatchObject({ success: true });
  });

  it("hides post-quantum certificates from the system's own client on macOS", async () => {
    // Depends on the PIN change in the test before.
    await run('login', { tokenId, userType: UserType.USER, pin: NEW_PIN });
    const der = toDer(issuePostQuantum('ML-DSA-44', { subject: [['CN', 'Later']] }));
    const imported = await run('importCert', { tokenId, format: 'X509', datab64: toBase64(der) });
    expect(imported).toMatchObject({ success: true, error: '' });
    const listFor = (requestor: string) => run('certificate', { options: { requestContext: { requestor } } });
    // The certificate is left out after the search, so the system's client sees an ordinary
    // success with an empty list. The other requestor gets it, which proves that it was imported.
    expect(await listFor('system')).toMatchObject({ success: true, certificates: [] });
    expect(await listFor('renderer')).toMatchObject({ certificates: [{ keyType: 'ML-DSA' }] });
  });
});

// Each row is a command, its parameter and the members of the reply that matter. Command names are
// matched with their case, so 'Token' is unknown. The proxy rows mark out the nonce: 64 letters
// pass, while 88 letters or 64 dashes are answered like a missing parameter.
it.each([
  ['clientPolicy', {}, { error: 'Unknown Command' }],
  ['Token', undefined, { error: 'Unknown Command' }],
  ['keystore', undefined, { success: true, keystores: [{ id: 'HVSWKS', pin: '' }] }],
  [
    'service',
    undefined,
    {
      success: true,
      services: expect.arrayContaining([
        expect.objectContaining({ name: 'LogMgmtService' }),
        expect.objectContaining({ status: 'ACTIVE' }),
      ]),
    },
  ],
  ['refresh', {}, { error: '' }],
  ['refresh', undefined, { success: true }],
  ['login', undefined, { error: expect.stringContaining('a required parameter is missing') }],
  [
    'login',
    { tokenId: 'X-0', userType: 1, pin: '' },
    { error: expect.stringContaining('No token found for X-0') },
  ],
  ['initToken', 'text', { error: expect.stringContaining('a required parameter is missing'), tokenId: '' }],
  ['generate', { keyType: 'DSA', format: 'PKCS10' }, { error: 'Unsupported key type: DSA', csr: '' }],
  ['generate', { keyType: 'RSA', format: 'PKCS7' }, { error: 'Invalid Format', csr: '' }],
  ['sign', { certId: 'x509-1-2', datab64: '' }, { error: ':Failed to find certificate', datab64: '' }],
  ['sign', {}, { error: expect.stringContaining('a required parameter is missing'), datab64: '' }],
  ['encrypt', {}, { error: expect.stringContaining('a required parameter is missing'), datab64: '' }],
  ['postscript', {}, { error: expect.stringContaining('a required parameter is missing') }],
  ['certificate', { id: 'x509-1-2' }, { error: expect.stringContaining('x509-1-2'), certificates: [] }],
  ['certificate', { spkiHash: 'ab' }, { error: expect.stringContaining('spkiHash="ab"') }],
  ['importCert', undefined, { error: '', warning: '' }],
  ['registerProvider', { option: 'drop' }, { error: 'invalid operation' }],
  ['exportCert', { certId: 'x509-1-2' }, { error: 'Certificate does not exist on token.', exported: '' }],
  ['signin', { type: 'token' }, { error: '' }],
  ['signin', undefined, { error: expect.stringContaining('a required parameter is missing') }],
  ['syncUser', { userId: '' }, { error: expect.stringContaining("'userId' parameter") }],
  ['signOut', undefined, { error: expect.stringContaining("'userId' parameter") }],
  ['deleteCert', {}, { error: 'Certificate does not exist on token.' }],
  ['proxy', { nonce: 'A'.repeat(64) }, { success: true, proxySettings: { type: 'system' } }],
  ['proxy', { nonce: 'A'.repeat(88) }, { error: expect.stringContaining('a required parameter is missing') }],
  ['proxy', { nonce: '-'.repeat(64) }, { error: expect.stringContaining('a required parameter is missing') }],
  ['localInfo', { localInfoType: 'Domain' }, { error: 'Unsupported localInfoType=Domain', info: '' }],
])('answers "%s" with %j', async (command, parameter, reply) => {
  // Failure is the default, and the row is spread last so that it can override it: ['refresh',
  // undefined, { success: true }] expects success, ['refresh', {}, { error: '' }] a failure with
  // an empty error.
  const expected = { success: false, command: `/api/v1/${command}`, ...reply };
  expect(await run(command, parameter)).toMatchObject(expected);
});

it('gives the new management key of a device also when the last step of its reset has failed', async () => {
  const result = { success: false, error: 'Not protected', managementKey: 'a1b2c3' };
  // Replaced for one call, so no device is needed. The failed result carries a key, and the reply
  // must pass it on, or the caller would not learn it.
  vi.spyOn(TokenMgmtService.getInstance(), 'resetPIN').mockResolvedValueOnce(result);
  expect(await run('resetpin', { tokenId: 'YUBIKEY-0', pin: PIN })).toMatchObject(result);
});

it('reads no file that would take it long', async () => {
  const reply = { success: false, error: 'The file is too long' };
  // Above the limit of 4 MiB in base64, which is about 5,592,405 characters.
  const datab64 = 'A'.repeat(6_000_000);
  expect(await run('parseFile', { datab64 })).toMatchObject({ ...reply, certs: [], type: '' });
  expect(await run('importCert', { datab64 })).toMatchObject({ ...reply, warning: '' });
});

// Unlike the table above, these requests make the command throw, and the handler passes that on
// without forming a reply. The login row sends the PIN as a number, which also puts NUMBER before
// the log search at the end.
it.each([
  ['token', {}],
  ['certificate', { tokenId: 'X-0' }],
  ['sign', undefined],
  ['parseFile', {}],
  ['importCert', { options: 'text' }],
  ['login', { tokenId: 'X-0', userType: UserType.USER, pin: NUMBER }],
  ['logout', { tokenId: 'X-0', userType: 'USER' }],
])('fails "%s" with %j', async (command, parameter) => {
  await expect(run(command, parameter)).rejects.toThrow(/No token found|a required parameter is missing/);
});
