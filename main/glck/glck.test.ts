import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { describe, expect, it, vi } from 'vitest';
import { PKCS12 } from '../pki/pkcs12';
import { GLCK } from './glck';
import type { GLCKItems } from './items';

const PASSWORD = 'Sésame, 4711 €';
const ASCII_PASSWORD = 'open sesame';

const openssl = (args: string[], input?: Buffer) =>
  execFileSync('openssl', args, { cwd: homedir(), input, stdio: 'pipe' });

/** A key with its certificate, both from openssl. */
function makeItems(...kind: string[]): GLCKItems {
  const subject = ['-subj', '/CN=Alice', '-days', '30', '-nodes'];
  openssl(['req', '-x509', '-newkey', ...kind, ...subject, '-keyout', 'ee.key', '-out', 'ee.pem']);
  const key = openssl(['pkcs8', '-topk8', '-nocrypt', '-in', 'ee.key', '-outform', 'DER']);
  const certificate = openssl(['x509', '-in', 'ee.pem', '-outform', 'DER']);
  return {
    certificate: certificate.toString('base64'),
    certificateChain: [],
    privateKey: key.toString('base64'),
  };
}

const ecItems = (curve = 'P-256') => makeItems('ec', '-pkeyopt', `ec_paramgen_curve:${curve}`);

describe('a container', () => {
  it.each([
    ...['rsa:2048', 'rsa:4096'].map((name) => ({ name, make: () => makeItems(name) })),
    ...['prime192v1', 'secp224r1', 'P-256', 'P-384', 'P-521', 'secp256k1'].map((name) => ({
      name,
      make: () => ecItems(name),
    })),
  ])('gives back a key of type $name with its certificate', async ({ make }) => {
    const items = make();
    expect(await GLCK.decode(await GLCK.encode(items, PASSWORD), PASSWORD)).toEqual(items);
  });

  it('gives back ten authorities in their order, and all that can go with them', async () => {
    const certificateChain = Array.from({ length: 10 }, () => ecItems().certificate!);
    const text = (value: string) => Buffer.from(value).toString('base64');
    const items = {
      ...ecItems(),
      certificateChain,
      label: text('Alice'),
      profileOid: text('1.2.3'),
      policyRef: text('reference'),
      policy: text('policy '.repeat(1000)),
      clientPolicy: text('client'),
      exportFormats: text('PKCS12'),
    };
    const container = await GLCK.encode(items, PASSWORD, 'DES-EDE3-CBC');
    expect(await GLCK.decode(container, PASSWORD)).toEqual(items);
  });

  it('holds the key and its certificate in a form that openssl reads, among four decoys', async () => {
    const items = makeItems('rsa:2048');
    const container = await GLCK.encode(items, ASCII_PASSWORD);
    const parse = vi.spyOn(PKCS12, 'parse');
    await GLCK.decode(container, ASCII_PASSWORD);
    const files = parse.mock.calls.filter(([, password]) => password === ASCII_PASSWORD);
    parse.mockRestore();

    const contents = files.map(([file]) => {
      const read = ['pkcs12', '-nodes', '-passin', `pass:${ASCII_PASSWORD}`];
      const pem = openssl(read, Buffer.from(file, 'base64'));
      const key = openssl(['pkcs8', '-topk8', '-nocrypt', '-outform', 'DER'], pem).toString('base64');
      const hasCertificate = pem.includes('BEGIN CERTIFICATE');
      return {
        key,
        certificate: hasCertificate && openssl(['x509', '-outform', 'DER'], pem).toString('base64'),
      };
    });
    expect(contents).toHaveLength(5);
    expect(new Set(contents.map(({ key }) => key.length >> 4)).size).toBe(1);
    const { privateKey: key, certificate } = items;
    expect(contents.filter((content) => content.certificate)).toEqual([{ key, certificate }]);
  });

  // With other keysets than today's the program could read none of the files that people have.
  it('of an earlier day can still be read', async () => {
    const file = readFileSync(join(import.meta.dirname, 'sample.glck'));
    const { certificate, privateKey, certificateChain } = await GLCK.decode(
      file.toString('base64'),
      ASCII_PASSWORD,
    );
    const ofKey = openssl(['pkey', '-inform', 'DER', '-pubout'], Buffer.from(privateKey!, 'base64'));
    const pem = openssl(['x509', '-inform', 'DER', '-noout', '-pubkey'], Buffer.from(certificate!, 'base64'));
    expect(ofKey).toEqual(pem);
    expect(certificateChain).toHaveLength(1);
  });

  it.each([
    { name: 'an incomplete record', change: { privateKey: undefined }, error: /doesn't contain privatekey/ },
    {
      name: 'an authority that no reader could split off',
      change: { certificateChain: ['MAA='] },
      error: /too small/,
    },
  ])('is not made of $name', async ({ change, error }) => {
    await expect(GLCK.encode({ ...ecItems(), ...change }, PASSWORD)).rejects.toThrow(error);
  });
});

describe('a file', () => {
  const sample = readFileSync(join(import.meta.dirname, 'sample.glck'));
  const read = (file: Buffer, password = ASCII_PASSWORD) => GLCK.decode(file.toString('base64'), password);
  const withHead = (hex: string) => Buffer.concat([Buffer.from(hex, 'hex'), sample.subarray(20)]);

  it('of the server reads like one of the client', async () => {
    const file = withHead('5762c68179db33a389309c233ab61749e37abe93');
    expect(await read(file)).toEqual(await read(sample));
  });

  it.each([
    { name: 'with another password', file: sample, password: 'x', error: /decoding private key failed/ },
    {
      name: 'that is signed',
      file: withHead('aa659533bac35966363ad870a29f907a3d5bd3e4'),
      error: /not supported/,
    },
    { name: 'of another kind', file: withHead('00'.repeat(20)), error: /Invalid GLCK data header!!/ },
    { name: 'shorter than its first field', file: sample.subarray(0, 19), error: /past the end/ },
    { name: 'cut off', file: sample.subarray(0, -1), error: /PKCS12 parse failed/ },
  ])('$name is refused', async ({ file, password, error }) => {
    await expect(read(file, password)).rejects.toThrow(error);
  });

  it('with a damaged byte is refused, or reads as before', async () => {
    const whole = await read(sample);
    const places = Array.from({ length: 25 }, (_, i) => Math.floor((i * sample.length) / 25) + 1);
    for (const place of places) {
      const file = Buffer.from(sample);
      file[place]! ^= 1 << (place % 8);
      const result = await read(file).catch((error: Error) => error);
      if (!(result instanceof Error)) expect(result).toEqual(whole);
    }
  });
});
