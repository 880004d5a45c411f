/*
 * Runs `parse` on base64 files of the four formats and checks the type, the key and the order of
 * the certificates that come back. The PKCS#7 and PKCS#12 files come from the project's own
 * writers, whereas `readGlck` stands in for the GLCK reader and is connected anew before each
 * test. Further tests check that long files leave room for other work and which error is reported
 * when reading fails.
 */
import { beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { issue, toDer } from '../../testbed/world/certificates';
import { Certificate } from './certificate';
import { connectGlckContainers, type GlckContainers } from './glck-containers';
import { toPem } from './pem';
import { PKCS7 } from './pkcs7';
import { PKCS12 } from './pkcs12';
import { parse } from './recognise';

const base64 = (bytes: string | Uint8Array) => Buffer.from(bytes as string).toString('base64');
const readGlck = vi.fn<GlckContainers['read']>();

let key: string;
let certs: string[];
let pkcs12: string;

beforeAll(async () => {
  const identities = [await issue({ subject: [['CN', 'A']] }), await issue({ subject: [['CN', 'B']] })];
  certs = identities.map(({ certificate }) => base64(toDer(certificate)));
  // The exported key is that of the first identity, whose certificate also comes first in `certs`.
  const pkcs8 = await crypto.subtle.exportKey('pkcs8', identities[0]!.keys.privateKey);
  key = base64(new Uint8Array(pkcs8));
  pkcs12 = (await PKCS12.generate(key, 'secret', certs))!;
});

beforeEach(() => {
  // Unless a test sets another answer, the GLCK reader refuses whatever it gets; the reset also
  // clears the calls that later assertions look at.
  readGlck.mockReset().mockRejectedValue(new Error('not a container'));
  connectGlckContainers({ read: readGlck, write: vi.fn() });
});

it.each([
  {
    type: 'X509',
    // The PEM text is itself base64-encoded, as `parse` takes file contents in that form.
    file: () => base64(`-----BEGIN CERTIFICATE-----\n${certs[0]}\n-----END CERTIFICATE-----`),
    count: 1,
  },
  { type: 'PKCS7', file: () => PKCS7.generate(certs), count: 2 },
  { type: 'PKCS12', file: () => pkcs12, count: 2, pkcs8: () => key },
])('recognises $type', async ({ type, file, count, pkcs8 }) => {
  const result = await parse(file(), 'secret');
  expect(result).toMatchObject({ success: true, error: '', type, pkcs8: pkcs8?.() ?? '' });
  // `pem` is compared with bare base64, so the records carry no header lines.
  expect(result.certs.map(({ pem }) => pem)).toEqual(certs.slice(0, count));
});

it.each([
  { type: 'X509', make: async (many: string[]) => base64(many.map(toPem).join('')) },
  { type: 'PKCS7', make: async (many: string[]) => PKCS7.generate(many) },
  { type: 'PKCS12', make: async (many: string[]) => (await PKCS12.generate(key, 'secret', many))! },
  {
    type: 'GLCK',
    make: async ([certificate, ...certificateChain]: string[]) => {
      readGlck.mockResolvedValue({ certificate, certificateChain, privateKey: key });
      return 'R0xDSw==';
    },
  },
])('lets others have their turn between the certificates of a long $type', async ({ type, make }) => {
  const file = await make(Array(30).fill(certs[0]));
  let now = 0;
  // Each reading of the clock is a minute after the last, so a time slice measured with it has run
  // out whenever it is checked.
  vi.spyOn(performance, 'now').mockImplementation(() => (now += 60_000));
  let turn = 0;
  // Re-arms itself, so `turn` goes up as the event loop comes round. It can use `next` before its
  // declaration because it first runs after that line.
  const count = () => {
    turn += 1;
    next = setImmediate(count);
  };
  let next = setImmediate(count);
  // Taken before the spy is installed; otherwise the replacement would call itself without end.
  const { convert } = Certificate;
  const turns = new Set<number>();
  vi.spyOn(Certificate, 'convert').mockImplementation((certificate) => {
    turns.add(turn);
    return convert(certificate);
  });
  const result = await parse(file, 'secret');
  // The counter would otherwise go on re-arming itself after the test.
  clearImmediate(next);
  vi.restoreAllMocks();
  expect(result).toMatchObject({ success: true, type });
  expect(result.certs).toHaveLength(30);
  // Thirty different turns for 30 certificates mean that no two were converted in the same one.
  expect(turns.size).toBe(30);
});

it('recognises a GLCK container last, its own certificate first', async () => {
  readGlck.mockResolvedValue({ certificate: certs[1]!, certificateChain: [certs[0]!], privateKey: key });
  const result = await parse('R0xDSw==', 'secret');
  expect(result).toMatchObject({ success: true, type: 'GLCK', pkcs8: key });
  expect(result.certs.map(({ pem }) => pem)).toEqual([certs[1], certs[0]]);
  expect(readGlck).toHaveBeenCalledWith('R0xDSw==', 'secret');
});

// The row without a `password` passes undefined to `parse`.
it.each([
  { name: 'no file', file: () => '', password: 'secret', error: 'Bad Argument: Input is null' },
  {
    name: 'no password',
    file: () => pkcs12,
    error: 'Password not provided for PKCS12/GLCK or Unknown Format',
  },
  {
    name: 'a container that cannot be read',
    file: () => 'R0xDSw==',
    password: 'x',
    error: 'not a container',
  },
])('reports $name', async ({ file, password, error }) => {
  expect(await parse(file(), password)).toEqual({ success: false, error, type: '', certs: [], pkcs8: '' });
});

// The container opens but has no `privateKey`, so it isn't accepted, and the earlier error of the
// PKCS#12 reader stands. The type stays empty because decoding failed before `PKCS12.parse` set
// it.
it('keeps the reason of the PKCS#12 reader for a container without a key', async () => {
  readGlck.mockResolvedValue({ certificate: certs[0]!, certificateChain: [] });
  const error = 'Failed to parse due to invalid format';
  expect(await parse('R0xDSw==', 'secret')).toMatchObject({ success: false, error, type: '' });
});

// The file decodes before the password is tried, so the failure already has the type "PKCS12", and
// the GLCK reader isn't asked. "other" is plain ASCII, so there is no second attempt as "latin1"
// either.
it('stops at a PKCS#12 file with a wrong password', async () => {
  const error = 'Failed to parse due to invalid password';
  expect(await parse(pkcs12, 'other')).toMatchObject({ success: false, type: 'PKCS12', error });
  expect(readGlck).not.toHaveBeenCalled();
});
