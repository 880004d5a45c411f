import { execFileSync } from 'node:child_process';
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { useDesktop } from '../../../platform/desktop';
import { RecordingDesktop } from '../../../platform/desktop/fixture/recording';
import { configure, keyStore } from '../../../testbed/harness/key-stores';
import { PIN, SO_PIN, typePins } from '../../../testbed/harness/tokens';
import { CertManager } from '../../certops/cert-manager';
import { APIHandler } from '../../localapi/api-handler';
import { makeKeyFiles, PASSWORD, writePkcs12 } from '../../token/ops/import.fixture';
import { TokenManager } from '../../token/token-manager';
import { AppContext } from '../app-context';
import { connectLocalApi } from '../connect-localapi';
import { connectTokens } from '../connect-tokens';
import { openFile, secondInstance } from '../custom-uri';

vi.mock(import('../../../platform/cryptoki/load'), async (original) =>
  (await import('../../../testbed/harness/load-from-sources')).loadFromSources(original),
);
vi.stubEnv('NODE_ENV', 'development');
vi.stubEnv('HKW_PLATFORM', 'mac');

const desktop = new RecordingDesktop();
useDesktop(desktop);

const mine = makeKeyFiles('rsa:2048', 'Mine');
const foreign = makeKeyFiles('rsa:2048', 'Foreign');
/** On the token without its key. */
const keyless = makeKeyFiles('rsa:2048', 'Keyless');

let asked: ReturnType<typeof typePins>;
let tokenId: string;
/** The folder of the bundle. */
let folder: string;
const inFolder = (name: string) => join(folder, name);
const run = (program: string, ...args: string[]) =>
  execFileSync(program, args, { cwd: folder, stdio: 'pipe' });
const command = async (name: string, parameter: object) => {
  const reply = await APIHandler.getInstance().handle(`/api/v1/${name}`, parameter);
  expect(reply).toMatchObject({ success: true });
  return reply as unknown as Record<string, unknown>;
};

beforeAll(async () => {
  configure(keyStore('HVSWKS', '', { type: 'SWToken', removable: false }));
  connectTokens();
  connectLocalApi();
  asked = typePins(PIN);
  const context = AppContext.create();
  context.managers = [TokenManager.getInstance(), CertManager.getInstance()];
  await context.initialize();
  await context.activate();
  const [free] = TokenManager.getInstance().getTokens();
  const names = { tokenId: free!.id, sopin: SO_PIN, pin: PIN, label: 'Halvern Vaultline' };
  tokenId = String((await command('initToken', names)).tokenId);
  const own = { format: 'PKCS12', datab64: writePkcs12(mine), passwd: PASSWORD };
  await command('importCert', { tokenId, ...own });
  const bare = readFileSync(keyless.certificate).toString('base64');
  await command('importCert', { tokenId, format: 'X509', datab64: bare });
  await command('logout', { tokenId, userType: 1 });
});

beforeEach(() => {
  desktop.boxes.length = 0;
  folder = mkdtempSync(join(homedir(), 'bundle-'));
  writeFileSync(inFolder('note.txt'), 'for you\n');
  run('zip', 'plain.zip', 'note.txt');
  mkdirSync(inFolder('sub'));
});

/** Writes letter.smpb with these files beside the encrypted one. */
function makeBundle(
  { certificate } = mine,
  options = '',
  [pem, p7m, ...more]: string[] = ['to.pem', 'content.p7m'],
  content = 'plain.zip',
): void {
  cpSync(certificate, inFolder(pem!));
  const settings = ['-aes-256-cbc', '-binary', '-outform', 'DER', ...options.split(' ').filter(Boolean)];
  run('openssl', 'cms', '-encrypt', '-in', content, '-out', p7m!, '-recip', certificate, ...settings);
  run('zip', 'letter.smpb', pem!, p7m!, ...more);
}

it.each([
  { name: 'PKCS #1 v1.5 and a name of the recipient', options: '' },
  { name: 'OAEP with SHA-1 and a key identifier', options: '-keyid -keyopt rsa_padding_mode:oaep' },
  {
    name: 'OAEP with SHA-256',
    options: '-keyopt rsa_padding_mode:oaep -keyopt rsa_oaep_md:sha256 -keyopt rsa_mgf1_md:sha256',
  },
  { name: 'content written as a stream', options: '-stream -aes128' },
  { name: 'capital extensions and a version text', options: '', files: ['TO.PEM', 'C.P7M', 'note.txt'] },
])('decrypts a bundle with $name', async ({ options, files }) => {
  makeBundle(mine, options, files);
  writeFileSync(inFolder('letter.zip'), 'an earlier one');
  await secondInstance(['node', 'main.js', 'letter.smpb'], folder, undefined);
  expect(desktop.boxes).toMatchObject([
    { type: 'info', detail: expect.stringContaining(inFolder('letter.zip')) },
  ]);
  expect(readFileSync(inFolder('letter.zip'))).toEqual(readFileSync(inFolder('plain.zip')));
});

it.each([
  { name: 'a folder', make: () => makeBundle(mine, '', ['to.pem', 'c.p7m', 'sub']), text: 'SMPB:sub/' },
  {
    name: 'no encrypted data',
    make: () => run('zip', 'letter.smpb', 'note.txt'),
    text: 'Missing required PEM or P7M',
  },
  {
    name: 'more in it than any program could hold',
    make: () => {
      writeFileSync(inFolder('to.pem'), '');
      truncateSync(inFolder('to.pem'), 300 * 1024 * 1024);
      run('zip', '-1', 'letter.smpb', 'to.pem');
    },
    text: 'File too long in SMPB:to.pem',
  },
  {
    name: 'two certificates',
    make: () => {
      const both = [mine, foreign].map(({ certificate }) => readFileSync(certificate));
      writeFileSync(inFolder('both'), Buffer.concat(both));
      makeBundle();
      cpSync(inFolder('both'), inFolder('to.pem'));
      run('zip', 'letter.smpb', 'to.pem');
    },
    text: 'Failed to parse PEM certificate in SMPB: .',
  },
  {
    name: "another recipient's certificate",
    make: () => {
      makeBundle();
      cpSync(foreign.certificate, inFolder('to.pem'));
      run('zip', 'letter.smpb', 'to.pem');
    },
    text: 'No matching recipient',
  },
  {
    name: 'a certificate that is on no token',
    make: () => makeBundle(foreign),
    text: 'certificate required',
  },
  { name: 'a certificate without its key', make: () => makeBundle(keyless), text: 'private key required' },
  {
    name: 'two hashes in one OAEP',
    make: () =>
      makeBundle(mine, '-keyopt rsa_padding_mode:oaep -keyopt rsa_oaep_md:sha256 -keyopt rsa_mgf1_md:sha1'),
    text: 'Mismatch between OAEP hash algorithm (SHA256) and MGF hash algorithm (SHA1)',
  },
  {
    name: 'content that is no archive',
    make: () => makeBundle(mine, '', undefined, 'note.txt'),
    text: 'ZIP file too small',
  },
  { name: 'nothing of a zip', make: () => cpSync(inFolder('note.txt'), inFolder('letter.smpb')), text: '' },
])('refuses a bundle with $name and keeps what lies beside it', async ({ make, text }) => {
  make();
  writeFileSync(inFolder('letter.zip'), 'an earlier one');
  await openFile(inFolder('letter.smpb'));
  expect(desktop.boxes).toMatchObject([{ type: 'error', message: expect.stringContaining(text) }]);
  expect(readFileSync(inFolder('letter.zip'), 'utf8')).toBe('an earlier one');
  expect(existsSync(inFolder('letter.smpb'))).toBe(true);
});

it('asks for the PIN of a token that is locked', async () => {
  await command('logout', { tokenId, userType: 1 }).catch(() => undefined);
  asked.userTypes.length = 0;
  makeBundle();
  await openFile(inFolder('letter.smpb'));
  expect(desktop.boxes).toMatchObject([{ type: 'info' }]);
  expect(asked.userTypes).toHaveLength(1);
});
