/*
 * Checks reading and writing of PKCS#12 files against openssl, certtool and keytool, which have to
 * be installed, and against files damaged on purpose. The programs work in the home directory,
 * where the keys and certificates are made once before all tests. The tests reuse file names such
 * as foreign.p12 and own.p12 there, so they count on running one after the other. Helpers at the
 * end take DER apart and rebuild it with changed iteration counts.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { beforeAll, describe, expect, it } from 'vitest';
import { PQCAlgorithms } from '../../common/pqc-algorithms';
import { MLDSAPrivateKey } from '../pkcs11/keys/ml-dsa-keys';
import { SLHDSAPrivateKey } from '../pkcs11/keys/slh-dsa-keys';
import { PKCS12 } from './pkcs12';

/**
 * The é is one byte in Latin-1 and two in UTF-8, so a mix-up of the encodings shows.
 */
const PASSWORD = 'Sésame, 4711';
/**
 * The same bytes in both encodings, for tests in which the encoding shouldn't matter.
 */
const ASCII_PASSWORD = 'open sesame';

const path = (name: string) => join(homedir(), name);
const base64 = (name: string) => readFileSync(path(name)).toString('base64');

function run(program: string, ...args: string[]): string {
  // A program that exits with an error makes this throw and the test fail. Its messages are
  // captured rather than printed among the test results.
  return execFileSync(program, args, { cwd: homedir(), encoding: 'utf8', stdio: ['ignore', 'pipe', 'pipe'] });
}

/** Base64 of the DER of the end-entity key and certificate, and of its CA. */
let key: string;
let cert: string;
let ca: string;

// Both certificates are self-signed, each by its own key. The tests need two that differ, not a
// chain.
beforeAll(() => {
  const subject = (name: string, file: string) => [
    ...['req', '-x509', '-newkey', 'rsa:2048', '-nodes', '-days', '30', '-subj', `/CN=${name}`],
    ...['-keyout', `${file}.key`, '-out', `${file}.pem`],
  ];
  run('openssl', ...subject('Alice', 'ee'));
  run('openssl', ...subject('Root', 'ca'));
  // Unencrypted PKCS#8 in DER is the form in which a parsed key is compared, byte for byte.
  run('openssl', 'pkcs8', '-topk8', '-nocrypt', '-in', 'ee.key', '-outform', 'DER', '-out', 'ee.p8');
  for (const name of ['ee', 'ca'])
    run('openssl', 'x509', '-in', `${name}.pem`, '-outform', 'DER', '-out', `${name}.der`);
  [key, cert, ca] = [base64('ee.p8'), base64('ee.der'), base64('ca.der')];
});

describe('a file from another program', () => {
  // The order matters: the key's certificate comes before the additional one, and the results are
  // expected in that order.
  const exported = ['pkcs12', '-export', '-inkey', 'ee.key', '-in', 'ee.pem', '-certfile', 'ca.pem'];
  // Ends with the option for the output, so the file name has to be the next argument.
  const withPassword = ['-passout', `pass:${ASCII_PASSWORD}`, '-out'];
  const certtool = [
    '--to-p12',
    '--outder',
    '--load-privkey',
    'ee.key',
    '--load-certificate',
    'ee.pem',
    '--p12-name',
    'x',
  ];

  // The cases vary ciphers, MAC and count. The 30,000 rounds of one lie above the 20,000 that are
  // hashed on the calling thread, so it also covers the worker.
  it.each([
    { name: 'openssl', make: ['openssl', ...exported, ...withPassword], certs: 2 },
    { name: 'openssl -legacy (RC2)', make: ['openssl', ...exported, '-legacy', ...withPassword], certs: 2 },
    {
      name: 'openssl -descert',
      make: ['openssl', ...exported, '-legacy', '-descert', ...withPassword],
      certs: 2,
    },
    {
      name: 'openssl with many rounds',
      make: ['openssl', ...exported, '-legacy', '-iter', '30000', ...withPassword],
      certs: 2,
    },
    { name: 'openssl without a MAC', make: ['openssl', ...exported, '-nomac', ...withPassword], certs: 2 },
    {
      name: 'openssl with plain certificates',
      make: ['openssl', ...exported, '-certpbe', 'NONE', ...withPassword],
      certs: 2,
    },
    {
      name: 'certtool',
      make: ['certtool', ...certtool, '--password', ASCII_PASSWORD, '--outfile'],
      certs: 1,
    },
  ])('made by $name is read', async ({ make, certs }) => {
    const [program, ...args] = make;
    run(program!, ...args, 'foreign.p12');
    const result = await PKCS12.parse(base64('foreign.p12'), ASCII_PASSWORD);
    expect(result).toMatchObject({ success: true, error: '', type: 'PKCS12', pkcs8: key });
    // The certtool file holds only the first certificate, hence the cut to `certs`.
    expect(result.certs.map(({ pem }) => pem)).toEqual([cert, ca].slice(0, certs));
  });

  // The parser isn't told the encoding. The € is outside Latin-1 and the emoji takes two UTF-16
  // units, which matters with "-legacy", where the password is hashed as UTF-16.
  it.each([
    { password: PASSWORD, options: [] },
    { password: 'Schlüssel 🔑 €', options: [] },
    { password: 'Schlüssel 🔑 €', options: ['-legacy'] },
  ])('with the password $password and $options is read', async ({ password, options }) => {
    run('openssl', ...exported, ...options, '-passout', `pass:${password}`, '-out', 'foreign.p12');
    expect(await PKCS12.parse(base64('foreign.p12'), password)).toMatchObject({ success: true, pkcs8: key });
  });

  // The password is right in each case, but one algorithm is unknown to the reader. The message
  // has to give its identifier and not blame the password.
  it.each([
    {
      what: 'key cipher',
      options: ['-legacy', '-keypbe', 'PBE-SHA1-RC4-128'],
      oid: '1.2.840.113549.1.12.1.1',
    },
    {
      what: 'certificate cipher',
      options: ['-legacy', '-certpbe', 'PBE-SHA1-RC2-128'],
      oid: '1.2.840.113549.1.12.1.5',
    },
    { what: 'newer cipher', options: ['-keypbe', 'CAMELLIA-256-CBC'], oid: '1.2.392.200011.61.1.1.1.4' },
    { what: 'MAC', options: ['-macalg', 'sha224'], oid: '2.16.840.1.101.3.4.2.4' },
  ])('names the $what that keeps it from being read, whatever the password', async ({ options, oid }) => {
    run('openssl', ...exported, ...options, '-passout', `pass:${PASSWORD}`, '-out', 'foreign.p12');
    const error = `The file is protected in a way that this program doesn’t know: ${oid}`;
    const expected = { success: false, type: 'PKCS12', error };
    expect(await PKCS12.parse(base64('foreign.p12'), PASSWORD)).toMatchObject(expected);
  });

  it.each([
    { name: 'with a MAC', options: [] },
    { name: 'without a MAC', options: ['-nomac'] },
  ])('$name tells a wrong password', async ({ options }) => {
    run('openssl', ...exported, ...options, ...withPassword, 'foreign.p12');
    // Without a MAC only the padding tells, and it is right by chance for one password in 256.
    const wrong = ['', 'a', 'b', 'c', 'd'].map((password) => PKCS12.parse(base64('foreign.p12'), password));
    const error = 'Failed to parse due to invalid password';
    // One match among the five is enough. That all of them get past the padding by chance happens
    // about once in 256^5, or 10^12, runs.
    expect(await Promise.all(wrong)).toContainEqual(
      expect.objectContaining({ success: false, type: 'PKCS12', error, pkcs8: '' }),
    );
  });

  it('made by keytool is read, a secret key in it passed over', async () => {
    const store = ['-keystore', 'store.p12', '-storetype', 'PKCS12', '-storepass', ASCII_PASSWORD];
    run('keytool', '-genkeypair', '-alias', 'k', '-keyalg', 'EC', '-dname', 'CN=Java', ...store);
    // Goes into the store that the command before has created. Its bag has a type that the reader
    // doesn't handle, and that must not spoil the rest.
    run('keytool', '-genseckey', '-alias', 's', '-keyalg', 'AES', '-keysize', '128', ...store);
    const result = await PKCS12.parse(base64('store.p12'), ASCII_PASSWORD);
    expect(result).toMatchObject({ success: true, type: 'PKCS12' });
    expect(result.certs.map((record) => record.getSubjectStr())).toEqual(['CN=Java']);
    // The key was made inside keytool, so there is no copy to compare with. Instead openssl works
    // out its public key, which has to be the one in the certificate.
    const publicKey = execFileSync('openssl', ['pkey', '-inform', 'DER', '-pubout', '-outform', 'DER'], {
      input: Buffer.from(result.pkcs8, 'base64'),
    });
    expect(publicKey.toString('base64')).toBe(result.certs[0]?.subjectPublicKeyInfo);
  });
});

describe.each(['AES-256-CBC', 'DES-EDE3-CBC'])('a file written with %s', (profile) => {
  it('reads back with any password', async () => {
    // The password is written in the given encoding but read without a hint of it. The Chinese one
    // has no Latin-1 form, so it is tried in UTF-8 only.
    for (const [password, encoding] of [
      [PASSWORD, 'utf8'],
      [PASSWORD, 'latin1'],
      ['', 'utf8'],
      ['密码', 'utf8'],
    ] as const) {
      const file = await PKCS12.generate(key, password, [cert, ca], profile, encoding);
      const result = await PKCS12.parse(file!, password);
      expect(result).toMatchObject({ success: true, type: 'PKCS12', pkcs8: key });
      expect(result.certs.map(({ pem }) => pem)).toEqual([cert, ca]);
    }
  });

  it.each(['Grüße-2025', '日本語パス2025'])('opens in openssl with the password %s', async (password) => {
    const file = await PKCS12.generate(key, password, [cert], profile);
    writeFileSync(path('own.p12'), Buffer.from(file!, 'base64'));
    const read = ['pkcs12', '-in', 'own.p12', '-nocerts', '-nodes', '-passin', `pass:${password}`];
    run('openssl', ...read, '-out', 'read.key');
    // Both keys go through openssl again because read.key also has the attributes of the bag as
    // text in front of the PEM block.
    expect(run('openssl', 'pkey', '-in', 'read.key')).toBe(run('openssl', 'pkey', '-in', 'ee.key'));
  });

  it('is read by openssl, certtool and keytool without a warning', async () => {
    const file = await PKCS12.generate(key, ASCII_PASSWORD, [cert, ca], profile);
    writeFileSync(path('own.p12'), Buffer.from(file!, 'base64'));
    const readers = [
      ['openssl', 'pkcs12', '-in', 'own.p12', '-nodes', '-passin', `pass:${ASCII_PASSWORD}`],
      ['certtool', '--p12-info', '--inder', '--infile', 'own.p12', '--password', ASCII_PASSWORD],
      ['keytool', '-list', '-v', '-keystore', 'own.p12', '-storepass', ASCII_PASSWORD],
    ];
    for (const [program, ...args] of readers) {
      // Unlike `run`, this doesn't throw on a failing program, and it returns the error output,
      // which has to be empty here.
      const { status, stdout, stderr } = spawnSync(program!, args, { cwd: homedir(), encoding: 'utf8' });
      // The program is part of both objects so that a failed comparison says which one it was.
      expect({ program, status, stderr }).toEqual({ program, status: 0, stderr: '' });
      // Upper and lower case are treated alike because keytool prints aliases in lower case.
      expect(stdout).toMatch(/PKCS#12 Certificate/i);
      expect(stdout).not.toMatch(/warning/i);
    }
  });
});

it('keeps the exact bytes of a post-quantum key, and succeeds without a type when there is no certificate', async () => {
  // Repeated bytes will do as key material, as no signature is made. What counts is that the
  // encoding comes back unchanged, though one key is built from a seed alone.
  const keys = [
    SLHDSAPrivateKey.buildPKCS8(new Uint8Array(64).fill(7), PQCAlgorithms.SLHDSA_SHA2_128f.oid),
    MLDSAPrivateKey.buildPKCS8(undefined, PQCAlgorithms.MLDSA_44.oid, new Uint8Array(32).fill(7)),
  ];
  for (const pkcs8 of keys) {
    const file = await PKCS12.generate(pkcs8, PASSWORD, []);
    expect(await PKCS12.parse(file!, PASSWORD)).toEqual({
      success: true,
      error: '',
      type: '',
      certs: [],
      pkcs8,
    });
  }
});

it('writes nothing from a damaged key or certificate or with an unknown profile', async () => {
  // 400 characters of base64 are the first 300 bytes of the key, so its DER ends too early.
  expect(await PKCS12.generate(key.slice(0, 400), PASSWORD, [cert])).toBeNull();
  // The key stands in for the second certificate, which shows that the ones after the first are
  // checked too.
  expect(await PKCS12.generate(key, PASSWORD, [cert, key])).toBeNull();
  expect(await PKCS12.generate(key, PASSWORD, [cert], 'AES-128-CBC')).toBeNull();
});

describe('a damaged or hostile file', () => {
  const FORMAT = 'Failed to parse due to invalid format';
  const COUNT = 'Unsupported iteration count';
  // Filled only once beforeAll has run.
  let file: Buffer;
  let legacy: Buffer;
  beforeAll(async () => {
    file = Buffer.from((await PKCS12.generate(key, PASSWORD, [cert]))!, 'base64');
    legacy = Buffer.from((await PKCS12.generate(key, PASSWORD, [cert], 'DES-EDE3-CBC'))!, 'base64');
  });

  // The table is built while the tests are being collected, before beforeAll has run. So `make` is
  // a function, called inside the test, when the files exist.
  it.each([
    { name: 'that is cut off', make: () => file.subarray(0, -100), error: FORMAT },
    { name: 'that is empty', make: () => Buffer.alloc(0), error: FORMAT },
    { name: 'that holds a certificate', make: () => Buffer.from(cert, 'base64'), error: FORMAT },
    { name: 'nested 100,000 deep', make: () => Buffer.alloc(200_000, '3080', 'hex'), error: FORMAT },
    {
      name: 'with a million elements',
      // 05 00 is an ASN.1 NULL, so two million bytes make a million elements, far above the
      // reader's limit of 10,000 nodes.
      make: () => wrap(0x30, Buffer.alloc(2_000_000, '0500', 'hex')),
      error: FORMAT,
    },
    { name: 'with two billion rounds for the MAC', make: () => slowDown(file), type: 'PKCS12', error: COUNT },
    {
      name: 'with two billion rounds for a key',
      // The MAC is taken off first; otherwise its count would be refused before that of the key is
      // reached.
      make: () => slowDown(withoutMac(file)),
      type: 'PKCS12',
      error: COUNT,
    },
    {
      name: 'with two billion rounds for an old key',
      // The older profile stores its count in another structure, so this refusal needs a case of
      // its own.
      make: () => slowDown(withoutMac(legacy)),
      type: 'PKCS12',
      error: COUNT,
    },
  ])('$name fails before it costs much time', async ({ make, type = '', error }) => {
    const datab64 = make().toString('base64');
    // Counts the processor time of this process in microseconds, so the limit of 3,000,000 below
    // is 3 seconds.
    const start = process.cpuUsage();
    expect(await PKCS12.parse(datab64, PASSWORD)).toEqual({
      success: false,
      type,
      error,
      certs: [],
      pkcs8: '',
    });
    // With room for a busy machine: the first reading of a million elements took 0.9 s on one.
    expect(process.cpuUsage(start).user).toBeLessThan(3_000_000);
  });

  it('that is not base64 fails with the reason', async () => {
    expect(await PKCS12.parse('%%%', PASSWORD)).toMatchObject({
      success: false,
      type: '',
      error: expect.stringMatching(/base64/),
    });
  });
});

/**
 * Writes the length in four bytes whatever its size, and 0x84 announces them. Buffer.of keeps the
 * low 8 bits of each number: 2,000,000 becomes 00 1e 84 80.
 */
function wrap(tag: number, content: Uint8Array): Buffer {
  const { length } = content;
  return Buffer.concat([Buffer.of(tag, 0x84, length >>> 24, length >>> 16, length >>> 8, length), content]);
}

function withoutMac(der: Buffer): Buffer {
  // Skips the tag and three length bytes, 30 82 and two more, so the file must have between 256
  // and 65,535 bytes of content. The third element, the MAC, is left out.
  const [version, authSafe] = elements(der.subarray(4));
  return wrap(0x30, Buffer.concat([version!, authSafe!]));
}

/** Puts two billion in place of every iteration count, in embedded structures too. */
function slowDown(der: Buffer): Buffer {
  // 02 02 08 00 is the INTEGER 2048, the count that the writer uses, and 02 04 77 35 94 00 is
  // 2,000,000,000.
  if (der.equals(Buffer.from('02020800', 'hex'))) return Buffer.from('020477359400', 'hex');
  const tag = der[0]!;
  const content = contentOf(der);
  // Bit 0x20 marks a constructed element. An octet string, tag 0x04, is opened only if a whole
  // sequence lies in it.
  const isStructure = (tag & 0x20) !== 0 || (tag === 0x04 && isEmbeddedSequence(content));
  // Each level is wrapped anew because the longer counts change the lengths of everything around
  // them.
  return isStructure ? wrap(tag, Buffer.concat(elements(content).map(slowDown))) : der;
}

/** Random salts, digests and encrypted keys can start like a sequence too, but none has 256 bytes and its length. */
function isEmbeddedSequence(content: Buffer): boolean {
  return (
    content.length >= 256 &&
    content.readUInt16BE() === 0x3082 &&
    content.readUInt16BE(2) === content.length - 4
  );
}

function contentOf(der: Buffer): Buffer {
  // Below 0x80 the second byte is the length itself; otherwise its low 7 bits say how many length
  // bytes follow. After 0x84 the content starts at 6.
  return der.subarray(der[1]! < 0x80 ? 2 : 2 + (der[1]! & 0x7f));
}

/** The DER elements that stand side by side. */
function elements(der: Buffer): Buffer[] {
  const found: Buffer[] = [];
  // Expects whole elements with tags of one byte and definite lengths, as there is no check
  // against the end.
  for (let start = 0; start < der.length; ) {
    const lengthBytes = der[start + 1]! < 0x80 ? 0 : der[start + 1]! & 0x7f;
    // For 30 82 01 0a, two length bytes give 266, so the element ends 270 bytes after its start.
    const length = lengthBytes === 0 ? der[start + 1]! : der.readUIntBE(start + 2, lengthBytes);
    const end = start + 2 + lengthBytes + length;
    found.push(der.subarray(start, end));
    start = end;
  }
  return found;
}
