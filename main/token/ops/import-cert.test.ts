/*
 * Imports key files, certificate files and containers into tokens and checks both the answer and
 * what is stored afterwards. Most cases build a real file with openssl or the certificate helpers,
 * hand it to importCert as base64 and count the objects on the token. Comparing key handles before
 * and after tells a key that was kept from one that was replaced. Many tests reload the
 * certificates between two imports, because the token's own view of its contents is part of what
 * is tested.
 */
import { X509Certificate } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { describe, expect, it, vi } from 'vitest';
import { KeyTypeStr } from '../../../common/enums';
import type { ImportOptions } from '../../../common/token-results';
import { CKR, ObjectClass } from '../../../platform/cryptoki/constants';
import { Pkcs11Error } from '../../../platform/cryptoki/error';
import type { Cryptoki } from '../../../platform/cryptoki/types';
import {
  initializeToken,
  loadToken,
  makeToken,
  openModule,
  softwareLibrary,
  typePins,
} from '../../../testbed/harness/tokens';
import { type CertificateRequest, issue, toDer } from '../../../testbed/world/certificates';
import { Misc } from '../../core/misc';
import { Certificate } from '../../pki/certificate';
import { connectGlckContainers, type GlckItems } from '../../pki/glck-containers';
import { toPem } from '../../pki/pem';
import { PKCS12 } from '../../pki/pkcs12';
import type { BaseToken } from '../base-token';
import { certify, makeKeys } from './certificates.fixture';
import {
  countObjects,
  type KeyFiles,
  looseCard,
  makeKeyFiles,
  ONE_OF_EACH,
  PASSWORD,
  replaceCalls,
  SOFTWARE,
  watchSecrets,
  writePkcs12,
} from './import.fixture';
import { openssl, writeFile } from './keys.fixture';

const succeeded = { success: true, error: '', warning: '' };
const failed = (error: string) => ({ success: false, error, warning: '' });
const NOTHING = { private: 0, public: 0, secret: 0, certificates: 0 };
const EXISTS = 'Import failed: The certificate already exists.';

watchSecrets();

const makeSoftwareToken = (lib?: Cryptoki) => makeToken(lib ?? softwareLibrary(), SOFTWARE);

/** A kind of token that holds each certificate once, and no CA certificates. */
async function makeDeviceToken(): Promise<BaseToken> {
  const module = openModule(softwareLibrary(), SOFTWARE);
  return loadToken(module, initializeToken(module, 'Halvern Device KeyStore'));
}

/**
 * Leaving out extractable is not the same as false: without it an existing key keeps its setting,
 * with false an exportable key is replaced.
 */
const importKeyFile = (token: BaseToken, file: string, options: ImportOptions = {}, extractable?: boolean) =>
  token.importCert({ format: 'PKCS12', datab64: file, passwd: PASSWORD, extractable, options });

/**
 * The handles serve as identity. A key that was left alone keeps its handle, and a newly stored
 * one gets another, even if the key material is the same.
 */
const privateKeysOf = ({ crypto }: BaseToken) =>
  [...crypto!.session.find({ class: ObjectClass.PRIVATE_KEY })].map(({ handle }) => handle.toString('hex'));

/**
 * The two calls of makeKeyFiles give two unrelated pairs; the key is taken from the first and the
 * certificate from the second. The pattern strips the PEM frame and the line breaks, as the
 * generator wants bare base64.
 */
async function withStrangersKey(): Promise<string> {
  const [pkcs8, certificate] = [makeKeyFiles().key, makeKeyFiles().certificate].map((path) =>
    readFileSync(path, 'utf8').replace(/-----.*-----|\s/g, ''),
  );
  return (await PKCS12.generate(pkcs8!, PASSWORD, [certificate!]))!;
}

describe('A file with a private key', () => {
  const unreadable = (error: string, format = 'PKCS12') =>
    `Import failed: Unable to process given ${format}, error=${error}`;
  // The files are given as functions, so openssl runs inside the test that needs the file and not
  // while the table is being read.
  const cases: { name: string; file: () => string | Promise<string>; password?: string; error: string }[] = [
    {
      name: 'a wrong password',
      file: () => writePkcs12(makeKeyFiles()),
      password: 'wrong',
      error: unreadable('Failed to parse the given PKCS12 certificate.'),
    },
    {
      name: 'no password',
      file: () => writePkcs12(makeKeyFiles()),
      password: '',
      error: unreadable('Password not supplied for the given PKCS12 certificate.'),
    },
    {
      name: 'no key',
      // With -nokeys openssl leaves the private key out, so the file opens with the right password
      // and fails only at the search for the key.
      file: () => writePkcs12(makeKeyFiles(), [], '-nokeys'),
      error: 'Failed to find private key.',
    },
    {
      name: "two users' certificates",
      file: () => writePkcs12(makeKeyFiles(), [makeKeyFiles()]),
      error: 'Import failed due to invalid certificate data.',
    },
    {
      name: 'the certificate of another key',
      file: withStrangersKey,
      error: 'Import failed due to invalid certificate data.',
    },
    {
      name: 'only a CA certificate',
      file: () => writePkcs12(makeKeyFiles('P-256', 'Authority', true)),
      error: 'Failed to import the certificate. No end entity certificate found.',
    },
    {
      name: 'a key that is too short for the token',
      // The file itself is sound; 512 bits lie below the 1024 that this token takes as its least.
      file: () => writePkcs12(makeKeyFiles('rsa:512')),
      error: 'KeySize 512 is not supported by token, min=1024, max=8192',
    },
  ];
  it.each(cases)('is refused for $name, and the token stays empty', async ({ file, password, error }) => {
    const token = await makeSoftwareToken();
    expect(
      await token.importCert({
        format: 'PKCS12',
        datab64: await file(),
        passwd: password ?? PASSWORD,
        extractable: false,
      }),
    ).toEqual(failed(error));
    // Counting all kinds of objects catches leftovers too, such as a public key stored before the
    // refusal.
    expect(countObjects(token)).toEqual(NOTHING);
  });

  it('stays outside when the user gives up at the PIN window', async () => {
    const token = await makeSoftwareToken();
    // No PIN is typed at all, which stands for a user who closes the window.
    typePins();
    const result = await importKeyFile(token, writePkcs12(makeKeyFiles()));
    expect(result).toEqual(failed('User canceled the login operation.'));
  });
});

describe('A certificate that is on the token with its key', () => {
  // Imports one file twice and returns the second answer with the key handles from before and
  // after it. The first import has to succeed, or the comparison would mean nothing. The change
  // callback runs between the two, so a test can alter the behaviour of the library for the second
  // import alone.
  async function importTwice(
    token: BaseToken,
    options?: ImportOptions,
    change = () => {},
    extractable?: boolean,
  ) {
    const file = writePkcs12(makeKeyFiles());
    expect(await importKeyFile(token, file)).toEqual(succeeded);
    // Brings the token's view up to date, so that the second import meets a certificate the token
    // knows about.
    await token.loadCertificates();
    const before = privateKeysOf(token);
    change();
    const result = await importKeyFile(token, file, options, extractable);
    return { result, before, after: privateKeysOf(token) };
  }

  it('stays as it is where copies are allowed', async () => {
    const token = await makeSoftwareToken();
    const { result, before, after } = await importTwice(token);
    // Equal handles show that the second import wrote no new key, although it reports success.
    expect([result, after]).toEqual([succeeded, before]);
    expect(countObjects(token)).toEqual(ONE_OF_EACH);
  });

  it('can be exported once it was imported so, until it is imported with the contrary', async () => {
    const token = await makeSoftwareToken();
    // The first import says nothing about export and the second asks for it, so the key has to end
    // up exportable without a second copy.
    const { result, after } = await importTwice(token, {}, undefined, true);
    expect([result, countObjects(token)]).toEqual([succeeded, ONE_OF_EACH]);
    const [exportable] = (await token.loadCertificates()).values();
    expect(exportable).toMatchObject({ canSign: true, extractable: true });
    const exported = await token.exportCert({ format: 'PKCS12', datab64: exportable!.pem, passwd: PASSWORD });
    expect(exported.error).toBe('');

    // Importing without a word about export leaves the exportable key in place, handle and all.
    expect(await importKeyFile(token, exported.exported)).toEqual(succeeded);
    expect(privateKeysOf(token)).toEqual(after);
    // An explicit false is the contrary wish: one key remains, under a new handle, and it can no
    // longer be exported.
    expect(await importKeyFile(token, exported.exported, {}, false)).toEqual(succeeded);
    expect([countObjects(token), privateKeysOf(token)]).toEqual([
      ONE_OF_EACH,
      [expect.not.stringMatching(after[0]!)],
    ]);
    expect([...(await token.loadCertificates()).values()]).toMatchObject([
      { canSign: true, extractable: false },
    ]);
  });

  it('is refused where they are not', async () => {
    const token = await makeDeviceToken();
    expect((await importTwice(token)).result).toEqual(failed(EXISTS));
    expect(countObjects(token)).toEqual(ONE_OF_EACH);
  });

  it('is replaced on demand, key and all', async () => {
    const token = await makeSoftwareToken();
    const { result, before, after } = await importTwice(token, { overwriteExisting: true });
    expect(result).toEqual(succeeded);
    expect(countObjects(token)).toEqual(ONE_OF_EACH);
    // A new handle proves that the key was really replaced and not just reported so.
    expect(after).not.toEqual(before);
    expect([...(await token.loadCertificates()).values()]).toMatchObject([{ privateKey: true }]);
  });

  // The replacement is broken at two points: when the new key is stored, and when the old one is
  // to be deleted. In both cases the old key must survive and no second one may remain.
  it.each([
    { call: 'C_UnwrapKey', error: 'Failed to import the private key.' },
    { call: 'C_DestroyObject', error: 'CKR_ACTION_PROHIBITED raised by C_DestroyObject' },
  ] as const)('keeps its one key when the replacement ends at $call', async ({ call, error }) => {
    const lib = softwareLibrary();
    // Empty during the first import, so both calls work normally then. The callback of importTwice
    // fills it with the handle of the old key, and only from that moment are calls refused.
    let refused: string[] = [];
    const refuse = () => {
      throw new Pkcs11Error(CKR.ACTION_PROHIBITED, call);
    };
    const token = await makeSoftwareToken(
      replaceCalls(lib, {
        C_UnwrapKey: (...request) =>
          call === 'C_UnwrapKey' && refused.length > 0 ? refuse() : lib.C_UnwrapKey(...request),
        // Only the old key resists deletion. The new one can still be removed, which the import
        // needs in order to undo its work.
        C_DestroyObject: (session, object) =>
          refused.includes(object.toString('hex')) ? refuse() : lib.C_DestroyObject(session, object),
      }),
    );
    const { result, before, after } = await importTwice(token, { overwriteExisting: true }, () => {
      refused = privateKeysOf(token);
    });
    expect(result).toEqual(failed(error));
    // The old handle alone is left, so whatever the failed attempt had stored is gone again.
    expect(after).toEqual(before);
    expect(countObjects(token)).toEqual(ONE_OF_EACH);
  });

  it('makes room first where the place of the key is fixed', async () => {
    const token = await makeSoftwareToken();
    // Each import now gets the same id 01, as on a device with fixed places. Old and new key can't
    // lie side by side, so the old one has to go before the new one is stored.
    token.generateObjectId = () => Buffer.of(1);
    const { result, before, after } = await importTwice(token, { overwriteExisting: true });
    expect(result).toEqual(succeeded);
    expect(after).toHaveLength(1);
    expect(after).not.toEqual(before);
  });
});

it('brings back what another program has deleted since the last look', async () => {
  const token = await makeSoftwareToken();
  const files = makeKeyFiles();
  // Reading a PEM file as base64 encodes its whole text once more; importCert expects the file's
  // bytes in this form, whatever is inside.
  const pem = readFileSync(files.certificate, 'base64');
  // Both rounds use the same token. In the second the first import finds the certificate already
  // there, which also counts as success.
  for (const file of [
    () => importKeyFile(token, writePkcs12(files)),
    () => token.importCert({ format: 'X509', datab64: pem, passwd: '' }),
  ]) {
    expect(await file()).toEqual(succeeded);
    const [id] = (await token.loadCertificates()).keys();
    // Deletes behind the token's back: the certificates were loaded just before, so its view still
    // lists the one that is now gone. An import that trusted this view would skip the certificate
    // and leave only the keys.
    await token.crypto!.certStorage.removeItem(id!);
    expect(await file()).toEqual(succeeded);
    expect(countObjects(token)).toEqual(ONE_OF_EACH);
  }
});

it('brings the key to a certificate that was on the token without it', async () => {
  const token = await makeSoftwareToken();
  const files = makeKeyFiles();
  const pem = readFileSync(files.certificate, 'base64');
  // The certificate comes first and without a key. The later key file holds the same certificate,
  // which must gain its key and not be stored twice.
  expect(await token.importCert({ format: 'X509', datab64: pem })).toEqual(succeeded);
  await token.loadCertificates();
  expect(await importKeyFile(token, writePkcs12(files))).toEqual(succeeded);
  expect(countObjects(token)).toEqual(ONE_OF_EACH);
});

describe('A file of certificates', () => {
  // Issues a certificate for Alice with the serial number 5 unless the request says otherwise. The
  // fields given last win, so a test names only what differs.
  const make = async (request: Partial<CertificateRequest> = {}) => {
    const { certificate } = await issue({ subject: [['CN', 'Alice']], serial: 5, ...request });
    return toPem(Buffer.from(toDer(certificate)).toString('base64'));
  };
  const authority = { subject: [['CN', 'Authority']] as [string, string][], isCA: true };
  // PEM texts are simply joined, as one file may hold several certificates.
  const toFile = (...texts: string[]) => Buffer.from(texts.join('')).toString('base64');
  // Sorted, because the order in which a token lists its objects is not part of what is tested.
  const subjects = async (token: BaseToken) =>
    [...(await token.loadCertificates()).values()].map((certificate) => certificate.getSubjectStr()).sort();

  it.each(['X509', 'PKCS7'])(
    "gives the user's certificate and the chosen CA certificates (%s)",
    async (format) => {
      // The two CA certificates share their subject and differ in the serial number, so the choice
      // has to go by the serial or fingerprint. The one with serial 8 must stay out.
      const certificates = [
        await make(),
        await make({ ...authority, serial: 7 }),
        await make({ ...authority, serial: 8 }),
      ];
      const pem = writeFile(certificates.join(''));
      const file =
        format === 'X509'
          ? readFileSync(pem, 'base64')
          : openssl('crl2pkcs7', '-nocrl', '-certfile', pem, '-outform', 'DER').toString('base64');
      const token = await makeSoftwareToken();
      // A CA certificate can be chosen by its serial number in hex or by its SHA-256 fingerprint.
      // Node writes the fingerprint as AB:CD in capitals, so colons and case are changed to give
      // abcd.
      const wanted = format === 'X509' ? '07' : new X509Certificate(certificates[1]!).fingerprint256;
      const importCA = [wanted.replaceAll(':', '').toLowerCase()];
      expect(await token.importCert({ format, datab64: file, importCA, extractable: false })).toEqual(
        succeeded,
      );
      expect(await subjects(token)).toEqual(['CN=Alice', 'CN=Authority']);
      // No private key came with the file, but each of the two stored certificates has its public
      // key beside it.
      expect(countObjects(token)).toEqual({ private: 0, public: 2, secret: 0, certificates: 2 });
    },
  );

  it.each([
    { library: 'the software key store', load: softwareLibrary },
    { library: 'a card that leaves out a part of its points', load: looseCard },
  ])('finds the key that was made for it on $library', async ({ load }) => {
    const token = await makeSoftwareToken(load());
    // The pair is made on the token first and the certificate issued for its public key
    // afterwards, as with a real request. The import must then give the certificate the id of that
    // pair, or the two would not be recognised as belonging together.
    const { spki, keyId } = await makeKeys(token, KeyTypeStr.ECDSA, '384');
    const der = Buffer.from(await certify(spki)).toString('base64');
    expect(await token.importCert({ format: 'X509', datab64: der })).toEqual(succeeded);
    expect([...(await token.loadCertificates()).values()]).toMatchObject([
      { ckaId: keyId, privateKey: true },
    ]);
    expect(countObjects(token)).toEqual(ONE_OF_EACH);
  });

  it('installs a CA certificate once, and another one of the same serial number too', async () => {
    const token = await makeSoftwareToken();
    const first = await make(authority);
    const second = await make({ ...authority, subject: [['CN', 'Other']] });
    // All three certificates carry the serial number 5, so 05 selects both authorities. The second
    // round stores the first authority; the third meets it again and must add only the other one.
    // A check by serial number alone would lose it.
    for (const file of [toFile(await make()), toFile(first), toFile(first, second)]) {
      expect(await token.importCert({ format: 'X509', datab64: file, importCA: ['05'] })).toEqual(succeeded);
      await token.loadCertificates();
    }
    expect(await subjects(token)).toEqual(['CN=Alice', 'CN=Authority', 'CN=Other']);
  });

  it('is refused when all of it is there and copies are not allowed', async () => {
    const token = await makeDeviceToken();
    const [own, ca] = [await make(), await make({ ...authority, serial: 7 })];
    expect(await token.importCert({ format: 'X509', datab64: toFile(own) })).toEqual(succeeded);
    await token.loadCertificates();
    // The new CA certificate in the file was not chosen, so nothing in it is left to import and
    // the answer is a refusal.
    expect(await token.importCert({ format: 'X509', datab64: toFile(own, ca) })).toEqual(failed(EXISTS));
    // This kind takes no CA certificates, and that is no failure.
    expect(
      await token.importCert({
        format: 'X509',
        datab64: toFile(own, ca),
        importCA: ['07'],
      }),
    ).toEqual(succeeded);
    expect(countObjects(token).certificates).toBe(1);
    // One certificate that is new to the token is enough for success, even though the other is
    // there already. The count rises from one to two.
    expect(await token.importCert({ format: 'X509', datab64: toFile(own, await make()) })).toEqual(succeeded);
    expect(countObjects(token).certificates).toBe(2);
  });

  it("keeps the user's certificate when a CA certificate doesn't fit the token", async () => {
    const ca: KeyFiles = makeKeyFiles('rsa:512', 'Authority', true);
    const pem = readFileSync(ca.certificate, 'utf8');
    // The serial number is read back from the finished certificate, because both the choice and
    // the expected message depend on it.
    const { serial } = Certificate.parsePEM(pem);
    const file = toFile(await make(), pem);
    const token = await makeSoftwareToken();
    const error = `Failed to import the certificate authority certificate (serial number ${serial}) with error "KeySize 512 is not supported by token, min=1024, max=8192".`;
    expect(await token.importCert({ format: 'X509', datab64: file, importCA: [serial] })).toEqual(
      failed(error),
    );
    // The answer is a failure, yet Alice stays: the error of a CA certificate does not undo the
    // import that came before it.
    expect(await subjects(token)).toEqual(['CN=Alice']);
  });

  it.each([
    {
      name: "with the user's certificate",
      hasOwn: true,
      error:
        "The end entity certificate was imported successfully, but failed to import the certificate authority certificates into the operating system's trusted store.",
    },
    {
      name: 'alone',
      hasOwn: false,
      error:
        "Failed to import the certificate authority certificates into the operating system's trusted store.",
    },
  ])('sends CA certificates $name to the store of Windows', async ({ hasOwn, error }) => {
    vi.spyOn(Misc, 'isWin').mockReturnValue(true);
    const token = await makeSoftwareToken();
    const ca = await make({ ...authority, serial: 7 });
    const file = toFile(...(hasOwn ? [await make()] : []), ca);
    // The system's store is never touched. The mock first reports failure and later success, which
    // drives both answers from the same file.
    const install = vi.spyOn(token, 'installCaCertsIntoCaStore').mockResolvedValue(false);
    const run = () =>
      token.importCert({
        format: 'X509',
        datab64: file,
        importCA: ['07'],
        options: { installToCaStore: true },
      });
    expect(await run()).toEqual(failed(error));
    install.mockResolvedValue(true);
    // In the row with the user's certificate it is on the token from the first run already; this
    // kind of token takes that as success.
    expect(await run()).toEqual(succeeded);
    // The first argument of the first call is the list of certificates handed over, turned into
    // PEM to compare with the file. Only the CA certificate may be in it.
    expect(install.mock.calls[0]![0].map(toPem)).toEqual([ca]);
    // The CA certificate went to the store of the system and not onto the token, so only the
    // user's own is counted.
    expect(countObjects(token).certificates).toBe(hasOwn ? 1 : 0);
  });

  // The first row has a format name the import doesn't know, the second a known format with
  // content that can't be parsed; each has its own message.
  it.each([
    { format: 'PKCS11', error: 'Failed to import the given certificate due to invalid format' },
    {
      format: 'X509',
      error: 'Import failed: Unable to process given X509, error=Failed to parse the given X509 certificate.',
    },
  ])('is refused when it is no $format', async ({ format, error }) => {
    const token = await makeSoftwareToken();
    expect(await token.importCert({ format, datab64: toFile('nothing'), extractable: false })).toEqual(
      failed(error),
    );
    // Without a session the answer is the same for both rows, so this check comes before the look
    // at format and content.
    token.release();
    expect(await token.importCert({ format, datab64: toFile('nothing'), extractable: false })).toEqual(
      failed('Failed to get crypto session'),
    );
  });

  it('on a device on macOS asks for a replug, also when a CA certificate failed', async () => {
    vi.spyOn(Misc, 'isMac').mockReturnValue(true);
    const token = await makeToken();
    const warning = 'To use it in other applications, unplug and replug the token.';
    // The CA certificate is in the file from the start, but the first import doesn't choose it and
    // so succeeds with the user's certificate alone.
    const file = toFile(await make(), await make({ ...authority, serial: 7 }));
    expect(await token.importCert({ format: 'X509', datab64: file })).toEqual({
      ...succeeded,
      warning,
    });
    // Only CA certificates fail here, so the user's certificate gets past the check. The warning
    // must still be given, as the token has changed even though the answer is a failure.
    vi.spyOn(token, '_verifyKeyTypeAndSize').mockImplementation(async ({ isCA }) => {
      if (isCA) throw new Error('too large');
    });
    expect(await token.importCert({ format: 'X509', datab64: file, importCA: ['07'] })).toMatchObject({
      success: false,
      error: expect.stringContaining('"too large"'),
      warning,
    });
  });
});

it('reads a GLCK container through its reader', async () => {
  // Gives the bare base64 of key and certificate for each pair, without PEM frame and line breaks,
  // as the items of the container carry them.
  const [own, ca] = [makeKeyFiles(), makeKeyFiles('P-256', 'Authority', true)].map(({ key, certificate }) =>
    [key, certificate].map((path) => readFileSync(path, 'utf8').replace(/-----.*-----|\s/g, '')),
  );
  const items: GlckItems = { certificate: own![1], certificateChain: [ca![1]!], privateKey: own![0] };
  const read = vi.fn(async () => items);
  connectGlckContainers({ read, write: vi.fn() });
  const token = await makeSoftwareToken();
  expect(
    await token.importCert({ format: 'GLCK', datab64: 'Y29udGFpbmVy', passwd: PASSWORD, extractable: false }),
  ).toEqual(succeeded);
  // Container and password reach the reader unchanged; the import does not decode the text itself.
  expect(read).toHaveBeenCalledWith('Y29udGFpbmVy', PASSWORD);
  // The chain holds a CA certificate that was not chosen, so it leaves no trace on the token.
  expect(countObjects(token)).toEqual(ONE_OF_EACH);

  // The reader hands out this same object again, so deleting the key changes what the next import
  // receives.
  delete items.privateKey;
  expect(
    await token.importCert({ format: 'GLCK', datab64: 'Y29udGFpbmVy', passwd: PASSWORD, extractable: false }),
  ).toEqual(
    failed('Import failed: Unable to process given GLCK, error=No private key data found in the given GLCK'),
  );
});
