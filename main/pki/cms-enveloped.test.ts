/*
 * Checks CMS.parseEnvelopedData from two sides. The first group lets openssl encrypt real messages
 * and then decrypts them with nothing but the parsed fields and the private key, so a wrong field
 * shows up as a failed decryption. The second builds the ASN.1 by hand, to reach single variations
 * in the structure. The first group depends on the keys and files that beforeAll puts into one
 * folder; the second needs only memory.
 */
import { execFileSync } from 'node:child_process';
import { constants, createDecipheriv, privateDecrypt } from 'node:crypto';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import * as asn1js from 'asn1js';
import * as pkijs from 'pkijs';
import { beforeAll, describe, expect, it } from 'vitest';
import { Certificate } from './certificate';
import { CMS } from './cms';

const folder = join(homedir(), 'enveloped');
/**
 * The word is repeated until the buffer is full. 100,000 bytes are exactly 6,250 AES blocks, so
 * the padding adds a whole block that decryption must remove.
 */
const CONTENT = Buffer.alloc(100_000, 'secret');
/**
 * Synchronous, and throws on a non-zero exit code. Piping keeps the tool's messages out of the
 * test output.
 */
const openssl = (...args: string[]) => execFileSync('openssl', args, { cwd: folder, stdio: 'pipe' });
const read = (name: string) => readFileSync(join(folder, name));

/** Encrypts for the recipient with the RSA key, after those of `options`. */
function encrypt(...options: string[]): string {
  // Without -binary openssl would convert line endings to the form for mail. Each call overwrites
  // the same file "cms", which is read back before the next call can start.
  const output = ['-binary', '-in', 'content', '-outform', 'DER', '-out', 'cms'];
  openssl('cms', '-encrypt', ...output, ...options);
  return read('cms').toString('base64');
}

function decryptKey(encrypted: Buffer, oaepHash: string | undefined): Buffer {
  const key = read('rsa.key');
  if (oaepHash) {
    // These are the bytes 61 62 that the SHA-256 case sets through rsa_oaep_label. The parsed
    // parameters hold just the two hashes, so the label has to be supplied here.
    const oaepLabel = oaepHash === 'SHA256' ? Buffer.from('ab') : undefined;
    // Node uses oaepHash for the mask as well, so this works for cases whose two hashes are equal.
    return privateDecrypt({ key, oaepHash, oaepLabel }, encrypted);
  }
  // Node refuses the padding of PKCS #1: two bytes, random ones, a zero, the key.
  const padded = privateDecrypt({ key, padding: constants.RSA_NO_PADDING }, encrypted);
  // The search starts at 2 to pass the leading zero byte; the random bytes are never zero, so the
  // first hit is the separator. With a 2048-bit key and a 32-byte AES key the separator is at 223
  // and the key starts at 224.
  return padded.subarray(padded.indexOf(0, 2) + 1);
}

let recipient: Certificate;
beforeAll(() => {
  // Not recursive, so it throws if the folder is already there: the tests expect a home directory
  // without it.
  mkdirSync(folder);
  writeFileSync(join(folder, 'content'), CONTENT);
  // Makes a self-signed certificate and an unencrypted key, as NAME.pem and NAME.key, so that no
  // passphrase is asked for.
  const request = (name: string, ...key: string[]) =>
    openssl(
      ...['req', '-x509', '-nodes', '-newkey', ...key, '-keyout', `${name}.key`, '-out', `${name}.pem`],
      ...['-subj', `/O=Acme/CN=${name}`],
    );
  request('rsa', 'rsa:2048');
  request('ec', 'ec', '-pkeyopt', 'ec_paramgen_curve:P-256');
  // Read through the program's own parser, so its issuer, serial and key identifier have the same
  // form as those in the parsed message.
  recipient = Certificate.parsePEM(read('rsa.pem').toString());
});

describe('enveloped data made by openssl', () => {
  // Puts -keyopt before each setting; without arguments only the padding mode is set and the
  // hashes are left at openssl's default, SHA-1.
  const oaep = (...options: string[]) =>
    ['rsa_padding_mode:oaep', ...options].flatMap((option) => ['-keyopt', option]);

  it.each([
    { name: 'with a key for PKCS #1', options: ['-aes256'], cipher: 'aes-256-cbc' },
    { name: 'written as a stream', options: ['-aes128', '-stream'], cipher: 'aes-128-cbc' },
    { name: 'naming a key identifier', options: ['-aes192', '-keyid'], cipher: 'aes-192-cbc' },
    {
      name: 'with a key for OAEP',
      options: ['-aes256'],
      keyOptions: oaep(),
      cipher: 'aes-256-cbc',
      hash: 'SHA1',
    },
    {
      name: 'with a key for OAEP and SHA-256',
      options: ['-aes256'],
      keyOptions: oaep('rsa_oaep_md:sha256', 'rsa_mgf1_md:sha256', 'rsa_oaep_label:6162'),
      cipher: 'aes-256-cbc',
      hash: 'SHA256',
    },
  ])('opens with what it is laid out into: $name', ({ options, keyOptions = [], cipher, hash }) => {
    // The key options must follow -recip, because openssl applies -keyopt to the recipient named
    // before it.
    const parsed = CMS.parseEnvelopedData(encrypt(...options, '-recip', 'rsa.pem', ...keyOptions));
    const [entry] = parsed.recipients;
    expect(parsed.recipients).toHaveLength(1);
    const { issuer, serial } = recipient;
    const ski = recipient.getSubjectKeyIdentifier();
    expect(entry).toMatchObject(options.includes('-keyid') ? { ski } : { issuer, serial });
    // A recipient is named in exactly one way: either by key identifier or by issuer and serial,
    // never both or neither.
    expect(entry?.ski === undefined).toBe(entry?.issuer !== undefined);
    expect(entry?.keyEncAlgo).toEqual(
      hash
        ? { type: 'RSAES-OAEP', params: { oaepHashAlgo: hash, mgfHashAlgo: hash } }
        : { type: 'RSAES-PKCS1-v1_5', params: {} },
    );
    expect(parsed.contentEncAlgo.type).toBe(cipher);

    const key = decryptKey(Buffer.from(entry!.encryptedKey, 'hex'), hash);
    const decipher = createDecipheriv(cipher, key, Buffer.from(parsed.contentEncAlgo.params.iv, 'hex'));
    // final() throws if the padding is wrong, so a bad key or IV is mostly caught even before the
    // comparison.
    const content = [decipher.update(parsed.encryptedContent, 'hex'), decipher.final()];
    expect(Buffer.concat(content).equals(CONTENT)).toBe(true);
  });

  // Messages that openssl is willing to make but the parser must refuse. Recipients form a SET,
  // whose encoded order needn't be that of the command line, hence any digit as the index in the
  // first pattern.
  it.each([
    {
      name: 'a recipient with a key agreement',
      options: ['-aes256', '-recip', 'ec.pem', '-recip', 'rsa.pem'],
      error: /^Invalid CMS: RecipientInfo\[\d\] is missing or unsupported$/,
    },
    {
      name: 'a cipher of another kind',
      options: ['-des3', '-recip', 'rsa.pem'],
      error: /^Unsupported content encryption algorithm: 1.2.840.113549.3.7$/,
    },
    {
      name: 'a hash that is too short',
      options: ['-aes256', '-recip', 'rsa.pem', ...oaep('rsa_oaep_md:sha224')],
      error: /^Unsupported OAEP hash algorithm: 2.16.840.1.101.3.4.2.4$/,
    },
  ])('is refused for $name', ({ options, error }) => {
    expect(() => CMS.parseEnvelopedData(encrypt(...options))).toThrow(error);
  });
});

describe('enveloped data made by hand', () => {
  // An algorithm identifier: the OID, followed by its parameters if there are any.
  const oid = (value: string, ...parameters: asn1js.BaseBlock[]) =>
    new asn1js.Sequence({ value: [new asn1js.ObjectIdentifier({ value }), ...parameters] });
  // Tag class 3 is context-specific, so this wraps a value in [0], [1] and so on, as the optional
  // OAEP fields require.
  const tagged = (tagNumber: number, ...value: asn1js.BaseBlock[]) =>
    new asn1js.Constructed({ idBlock: { tagClass: 3, tagNumber }, value });
  const MGF1 = '1.2.840.113549.1.1.8';
  const SHA1 = '1.3.14.3.2.26';
  const SHA256 = '2.16.840.1.101.3.4.2.1';
  const SHA384 = '2.16.840.1.101.3.4.2.2';

  interface Parts {
    type?: string;
    version?: number;
    recipients?: number;
    algorithm?: string;
    oaep?: asn1js.BaseBlock[];
    content?: boolean;
  }

  // Each default gives a well-formed part except the OAEP parameters, so a test for anything
  // checked later than those has to pass oaep, if only as an empty list.
  function envelope({ type, version = 2, recipients = 1, algorithm, oaep, content = true }: Parts): string {
    // Serves as both the encrypted key and the IV; its content doesn't matter, since nothing here
    // is decrypted.
    const octets = new asn1js.OctetString({ valueHex: new Uint8Array(16) });
    // The [0] form of a recipient's identifier is the key identifier, which goes with version 2.
    // Its two bytes come back as the ski "abcd".
    const identifier = new asn1js.Primitive({
      idBlock: { tagClass: 3, tagNumber: 0 },
      valueHex: Uint8Array.of(0xab, 0xcd),
    });
    // An empty list and undefined differ: the first writes an empty sequence, which means SHA-1
    // for both hashes, the second writes no parameters at all, which is refused.
    const parameters = oaep ? [new asn1js.Sequence({ value: oaep })] : [];
    const recipient = new asn1js.Sequence({
      value: [
        new asn1js.Integer({ value: version }),
        identifier,
        oid(algorithm ?? '1.2.840.113549.1.1.7', ...parameters),
        octets,
      ],
    });
    const encrypted = new asn1js.Primitive({
      idBlock: { tagClass: 3, tagNumber: 0 },
      valueHex: new Uint8Array(16),
    });
    const envelopedData = new asn1js.Sequence({
      value: [
        new asn1js.Integer({ value: 2 }),
        new asn1js.Set({ value: Array(recipients).fill(recipient) }),
        new asn1js.Sequence({
          value: [
            new asn1js.ObjectIdentifier({ value: pkijs.ContentInfo.DATA }),
            oid('2.16.840.1.101.3.4.1.42', octets),
            ...(content ? [encrypted] : []),
          ],
        }),
      ],
    });
    // Another type changes the label only. The content stays enveloped data, so a refusal must
    // come from the content type itself.
    const contentType = type ?? pkijs.ContentInfo.ENVELOPED_DATA;
    const contentInfo = new pkijs.ContentInfo({ contentType, content: envelopedData });
    return Buffer.from(contentInfo.toSchema().toBER()).toString('base64');
  }

  it.each([
    { name: 'none', oaep: [], oaepHashAlgo: 'SHA1', mgfHashAlgo: 'SHA1' },
    {
      name: 'two hashes that differ, and a label',
      oaep: [
        tagged(0, oid(SHA256)),
        tagged(1, oid(MGF1, oid(SHA384))),
        tagged(2, oid('1.2.840.113549.1.1.9')),
      ],
      oaepHashAlgo: 'SHA256',
      mgfHashAlgo: 'SHA384',
    },
  ])('names the hashes of OAEP parameters: $name', ({ oaep, oaepHashAlgo, mgfHashAlgo }) => {
    const [recipient] = CMS.parseEnvelopedData(envelope({ oaep })).recipients;
    expect(recipient).toMatchObject({ ski: 'abcd', keyEncAlgo: { params: { oaepHashAlgo, mgfHashAlgo } } });
  });

  // SHA-1 is accepted when left out but refused when written: it is the default value, and DER
  // doesn't allow a default to be encoded.
  it.each([
    {
      name: 'signed data',
      parts: { type: pkijs.ContentInfo.SIGNED_DATA },
      error: 'CMS is not an envelopedData',
    },
    { name: 'no recipient', parts: { recipients: 0 }, error: 'No RecipientInfos found in the envelopedData' },
    { name: 'version 4', parts: { version: 4 }, error: 'Unsupported RecipientInfo version: 4' },
    {
      name: 'another key algorithm',
      parts: { algorithm: '1.2.3' },
      error: 'Unsupported key encryption algorithm: 1.2.3',
    },
    { name: 'no OAEP parameters', parts: {}, error: 'OAEP parameters not found' },
    {
      name: 'SHA-1 by name',
      parts: { oaep: [tagged(0, oid(SHA1))] },
      error: `Unsupported OAEP hash algorithm: ${SHA1}`,
    },
    {
      name: 'another mask',
      parts: { oaep: [tagged(1, oid('1.2.3'))] },
      error: 'Unsupported MGF algorithm: 1.2.3',
    },
    {
      name: 'a mask with SHA-1 by name',
      parts: { oaep: [tagged(1, oid(MGF1, oid(SHA1)))] },
      error: `Unsupported MGF1 hash algorithm: ${SHA1}`,
    },
    { name: 'an unknown tag', parts: { oaep: [tagged(3)] }, error: 'Unsupported OAEP parameter tag: 3' },
    { name: 'no content', parts: { oaep: [], content: false }, error: /./ },
  ])('is refused for $name', ({ parts, error }) => {
    // A text needs to be only a part of the message. The pattern /./ accepts any message that
    // isn't empty, so the last case checks just that parsing fails.
    expect(() => CMS.parseEnvelopedData(envelope(parts))).toThrow(error);
  });
});
