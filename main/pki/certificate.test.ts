/*
 * Checks the certificate record against independent sources: the openssl program, Node's crypto
 * module and certificates issued by the testbed. The first group compares parsed fields with
 * openssl's own output. Later groups cover post-quantum keys, records without a token, validity
 * over time, single extensions and damaged input. Some extension tests also limit processor time,
 * so that large but well-formed values can't stall the program.
 */
import { execFileSync } from 'node:child_process';
import { createHash, X509Certificate } from 'node:crypto';
import { mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import * as asn1js from 'asn1js';
import * as pkijs from 'pkijs';
import { beforeAll, describe, expect, it, vi } from 'vitest';
import { CertStatus, KeyTypeStr } from '../../common/enums';
import { startCpuClock } from '../../testbed/harness/cpu-clock';
import { type CertificateRequest, issue, issuePostQuantum, toDer } from '../../testbed/world/certificates';
import { Certificate } from './certificate';
import { Extension } from './extensions';
import { pemToDer, toPem } from './pem';

/**
 * The id has a prefix, a middle part and the CKA_ID, joined by hyphens. The checks below expect
 * "1a-0a0b" as `guid` and "0a0b" as `ckaId`.
 */
const TOKEN = ['x509-1a-0a0b', 'token', 'hash', 'HVSWKS', '/lib', 'Store', 'soft'] as const;

/**
 * The index 3 differs from the 0 of a record without a token, so the test can tell that it was
 * carried over.
 */
const parse = (der: Uint8Array) => Certificate.parse(3, ...TOKEN, der);

/** The record of a certificate with this content and an EC key. */
async function recordOf(request: Partial<CertificateRequest>): Promise<Certificate> {
  // The spread comes last, so a case can replace the subject as well as add other content.
  return Certificate.convert((await issue({ subject: [['CN', 'Alice']], ...request })).certificate);
}

describe('a certificate made by openssl', () => {
  // The cases share this folder and overwrite each other's key and certificate, so they must run
  // one after the other.
  const folder = mkdtempSync(join(tmpdir(), 'certificates-'));
  const openssl = (...args: string[]) =>
    execFileSync('openssl', args, {
      cwd: folder,
      encoding: 'utf8',
      stdio: ['ignore', 'pipe', 'ignore'],
    }).trim();

  // `key` holds the arguments after `-newkey`. A PSS signature made with an ordinary RSA key
  // leaves the key type RSA, whereas a key restricted to PSS has an algorithm identifier of its
  // own; that one is expected as unknown, with 0 bits and no public key.
  it.each([
    {
      name: 'RSA',
      key: ['rsa:2048'],
      keyType: KeyTypeStr.RSA,
      bits: 2048,
      signature: 'sha256WithRSAEncryption',
    },
    {
      name: 'RSA with a PSS signature',
      key: ['rsa:2048', '-sigopt', 'rsa_padding_mode:pss'],
      keyType: KeyTypeStr.RSA,
      bits: 2048,
      signature: 'rsassaPss',
    },
    {
      name: 'a key for PSS alone',
      key: ['rsa-pss', '-pkeyopt', 'rsa_keygen_bits:2048'],
      keyType: KeyTypeStr.UNKNOWN,
      bits: 0,
      signature: 'rsassaPss',
    },
    {
      name: 'EC',
      key: ['ec', '-pkeyopt', 'ec_paramgen_curve:P-384'],
      keyType: KeyTypeStr.ECDSA,
      bits: 384,
      signature: 'ecdsa-with-SHA256',
    },
    {
      name: 'EC on a curve of another standard',
      key: ['ec', '-pkeyopt', 'ec_paramgen_curve:secp256k1'],
      keyType: KeyTypeStr.ECDSA,
      bits: 256,
      signature: 'ecdsa-with-SHA256',
    },
  ])('reads as openssl shows it: $name', ({ key, keyType, bits, signature }) => {
    // openssl splits this text at slashes, so the comma in the organisation is plain content. The
    // plus sign puts two units into one name component, and the name outside ASCII needs the
    // `-utf8` switch below.
    const subject = '/C=DE/O=Acme, Inc./OU=Sales+OU=Support/CN=Zoë/emailAddress=z@acme.example';
    openssl(
      ...[
        'req',
        '-x509',
        '-nodes',
        '-newkey',
        ...key,
        '-keyout',
        'key.pem',
        '-out',
        'cert.pem',
        '-days',
        '30',
      ],
      ...['-utf8', '-subj', subject, '-addext', 'keyUsage=digitalSignature,keyEncipherment'],
      ...['-addext', 'extendedKeyUsage=serverAuth,clientAuth,1.3.6.1.4.1.99999.1'],
      ...['-addext', 'subjectAltName=DNS:a.example,email:a@b.example,IP:10.0.0.1,URI:http://x/y,RID:1.2.3.4'],
      ...['-addext', 'crlDistributionPoints=URI:http://crl.example/1,URI:ldap://x'],
      ...['-addext', 'authorityInfoAccess=OCSP;URI:http://ocsp.example/'],
    );
    const x509 = (...args: string[]) => openssl('x509', '-in', 'cert.pem', '-noout', ...args);
    const der = pemToDer(readFileSync(join(folder, 'cert.pem'), 'utf8'));
    const record = parse(der);

    // The record keeps the zero byte that DER puts before a serial number with its top bit set.
    // openssl prints the number without it, so it is removed before comparing.
    expect(`serial=${record.serial.replace(/^00/, '').toUpperCase()}`).toBe(x509('-serial'));
    // The pattern removes everything up to the equals sign and the colons between the bytes, which
    // leaves bare hexadecimal.
    expect(record.thumbprintSha256).toBe(
      x509('-fingerprint', '-sha256')
        .replace(/^.*=|:/g, '')
        .toLowerCase(),
    );
    const [, notBefore, notAfter] = /notBefore=(.*)\nnotAfter=(.*)/.exec(x509('-dates'))!;
    expect(record.notBefore).toBe(new Date(notBefore!).toUTCString());
    expect(record.notAfter).toBe(new Date(notAfter!).toUTCString());
    // Without the PEM header, footer and line breaks, openssl's output is the base64 of the public
    // key structure.
    expect(record.subjectPublicKeyInfo).toBe(x509('-pubkey').replace(/-----.*?-----|\n/g, ''));
    // This confirms that openssl really signed with the algorithm the case is about, before the
    // record's OID is checked.
    expect(x509('-text')).toContain(`Signature Algorithm: ${signature}`);
    expect(record.signatureAlgorithm).toBe(
      { sha256WithRSAEncryption: '1.2.840.113549.1.1.11', rsassaPss: '1.2.840.113549.1.1.10' }[signature] ??
        '1.2.840.10045.4.3.2',
    );

    expect(JSON.parse(record.subject)).toEqual([
      ['C', ['DE']],
      ['O', ['Acme, Inc.']],
      ['OU', ['Sales', 'Support']],
      ['CN', ['Zoë']],
      ['EMAILADDRESS', ['z@acme.example']],
    ]);
    // `req -x509` signs with the new key itself, so issuer and subject are the same name.
    expect(record.issuer).toBe(record.subject);
    expect(record.getSubjectStr()).toBe(
      'C=DE, O=Acme, Inc., OU=Sales, OU=Support, CN=Zoë, EMAILADDRESS=z@acme.example',
    );
    expect(record).toMatchObject({ keyType, keySizeBits: bits, isCA: true, isSelfSigned: true, index: 3 });
    expect(record.publicKey === undefined).toBe(bits === 0);
    expect(record).toMatchObject({ guid: '1a-0a0b', ckaId: '0a0b', mid: '0a0b', tokenId: 'token' });
    expect(record).toMatchObject({ pem: Buffer.from(der).toString('base64'), status: CertStatus.VALID });

    expect(record.getKeyUsage()).toBe('digitalSignature,keyEncipherment');
    expect(record.getExtendedKeyUsage()).toBe('id-kp-serverAuth,id-kp-clientAuth,1.3.6.1.4.1.99999.1');
    expect(record.getSubjectAltName()).toBe('a.example,a@b.example,10.0.0.1,http://x/y,1.2.3.4');
    // openssl prints a heading first and the identifier, as bytes separated by colons, on the
    // second line.
    expect(record.getSubjectKeyIdentifier()).toBe(
      x509('-ext', 'subjectKeyIdentifier').split('\n')[1]!.replace(/[ :]/g, '').toLowerCase(),
    );
    // Type 6 is the tag of a URI among the general names of X.509. The LDAP address is kept along
    // with the HTTP one.
    expect(record.crl).toMatchObject({
      oid: '2.5.29.31',
      distributionPoints: [
        { distributionPoint: [{ type: 6, value: 'http://crl.example/1' }] },
        { distributionPoint: [{ type: 6, value: 'ldap://x' }] },
      ],
    });
    expect(record.ocsp).toMatchObject({
      infoAccess: [
        { accessMethod: '1.3.6.1.5.5.7.48.1', accessLocation: { type: 6, value: 'http://ocsp.example/' } },
      ],
    });
    // `JSON.stringify` drops undefined values, so the round trip shows that no parameter set
    // reaches the JSON form of a classical certificate.
    expect(JSON.parse(JSON.stringify(record))).not.toHaveProperty('pqcParamSet');
  });
});

describe('a post-quantum certificate', () => {
  // The size is that of the encoded public key: 1312 bytes for ML-DSA-44 make 10496 bits, and 32
  // bytes for SLH-DSA-SHA2-128f make 256.
  it.each([
    { set: 'ML-DSA-44', keyType: KeyTypeStr.ML_DSA, bits: 10496 },
    { set: 'ML-DSA-65', keyType: KeyTypeStr.ML_DSA, bits: 15616 },
    { set: 'ML-DSA-87', keyType: KeyTypeStr.ML_DSA, bits: 20736 },
    { set: 'SLH-DSA-SHA2-128f', keyType: KeyTypeStr.SLH_DSA, bits: 256 },
    { set: 'SLH-DSA-SHAKE-192f', keyType: KeyTypeStr.SLH_DSA, bits: 384 },
  ] as const)('names its parameter set and key size: $set', ({ set, keyType, bits }) => {
    const record = parse(toDer(issuePostQuantum(set, { subject: [['CN', 'PQ']] })));
    expect(record).toMatchObject({ keyType, pqcParamSet: set, keySizeBits: bits });
    expect(record.publicKey).toBeDefined();
  });

  it('is still a record when its key has the wrong length, but no certificate to take a key from', () => {
    // An ML-DSA-65 key has 1952 bytes, so 100 can't be a valid one. `convert` still gives a record
    // with the key type, while `parsePEM` insists on a usable key and throws.
    const damaged = issuePostQuantum('ML-DSA-65', { subject: [['CN', 'PQ']] }, new Uint8Array(100));
    const record = Certificate.convert(damaged);
    expect(record).toMatchObject({ keyType: KeyTypeStr.ML_DSA, publicKey: undefined, keySizeBits: 0 });
    expect(() => Certificate.parsePEM(toPem(record.pem))).toThrow('Failed to get public key from PEM');
  });
});

describe('the record', () => {
  let record: Certificate;
  beforeAll(async () => {
    record = await recordOf({});
  });

  it('hashes the base64 text of the public key', () => {
    // The hash covers the characters of the base64 text, not the DER bytes behind it, so it
    // differs from a digest of the key structure itself.
    const hash = createHash('sha256').update(record.subjectPublicKeyInfo).digest('hex');
    expect(record.spkiHash).toBe(hash);
  });

  it('carries nothing of a token when none holds the certificate', () => {
    expect(record).toMatchObject({ index: 0, id: '', guid: '', ckaId: '', mid: '', crl: {}, ocsp: {} });
    expect(new X509Certificate(Buffer.from(record.pem, 'base64')).subject).toBe('CN=Alice');
    expect(() => Certificate.convert(undefined as never)).toThrow('cert is undefined');
  });

  // DER integers are signed. 5 fits in one byte, but 0x80 has its top bit set and needs a zero
  // byte in front to stay positive.
  it.each([
    { serial: 5, text: '05' },
    { serial: 0x80, text: '0080' },
  ])('keeps the serial number as encoded: $text', async ({ serial, text }) => {
    expect((await recordOf({ serial })).serial).toBe(text);
  });

  it('drops name attributes without a short name and gathers those that repeat', async () => {
    const subject: [string, string][] = [
      ['OU', 'Sales'],
      ['2.5.4.97', 'VATDE-1'],
      ['CN', 'Alice'],
      ['OU', 'Support'],
    ];
    // The second unit joins the first although the common name stands between them, so the order
    // follows the first appearance of each attribute.
    expect((await recordOf({ subject })).subject).toBe('[["OU",["Sales","Support"]],["CN",["Alice"]]]');
    const nameless = await recordOf({ subject: [['2.5.4.97', 'VATDE-1']] });
    expect(nameless.subject).toBe('[]');
    // An empty name is shown as the text "[]", not as an empty string.
    expect(nameless.getSubjectStr()).toBe('[]');
    expect(nameless).toMatchObject({ extensions: [], status: CertStatus.VALID });
    expect(nameless.getKeyUsage() + nameless.getExtendedKeyUsage()).toBe('');
    expect(nameless.getSubjectAltName() + nameless.getSubjectKeyIdentifier()).toBe('');
  });

  it.each([
    { name: 'not yet valid', from: 1, to: 2, status: CertStatus.UNKNOWN },
    { name: 'past its end', from: -2, to: -1, status: CertStatus.EXPIRED },
  ])('tells by the dates that a certificate is $name', async ({ from, to, status }) => {
    // The dates lie whole hours from now, 3,600,000 ms each, so a slow run can't change the
    // outcome.
    const inHours = (hours: number) => new Date(Date.now() + hours * 3_600_000);
    expect((await recordOf({ notBefore: inHours(from), notAfter: inHours(to) })).status).toBe(status);
  });

  it('expires while the program keeps its record, and tells the windows', async () => {
    const record = await recordOf({});
    const status = () => [record.status, JSON.parse(JSON.stringify(record)).status];
    expect(status()).toEqual([CertStatus.VALID, CertStatus.VALID]);
    // The clock is set one millisecond past the end. The same record must now report the new
    // status, both when read directly and in its JSON form, so the status can't be a value stored
    // at parsing.
    vi.useFakeTimers({ now: Date.parse(record.notAfter) + 1 });
    expect(status()).toEqual([CertStatus.EXPIRED, CertStatus.EXPIRED]);
    vi.useRealTimers();
  });

  it('takes the whole id for the CKA_ID when it has no hyphen', () => {
    expect(Certificate.getPKCS11Id('0a0b')).toBe('0a0b');
  });
});

describe('extensions', () => {
  const extension = (extnID: string, value: asn1js.BaseBlock) =>
    new pkijs.Extension({ extnID, extnValue: value.toBER() });
  const bits = (...bytes: number[]) => new asn1js.BitString({ valueHex: Uint8Array.from(bytes) });
  // Sends the value through a complete certificate, from issuing to the record, and returns its
  // first extension.
  const only = async (extnID: string, value: asn1js.BaseBlock) =>
    (await recordOf({ extensions: [extension(extnID, value)] })).extensions[0];

  // Key usage bits count from the top of the first byte: 0x06 has bits 5 and 6 set, which are
  // keyCertSign and cRLSign. Bit 8, decipherOnly, opens the second byte. The text form puts that
  // byte in front, so the bytes 00 80 read as 0x8000. A value of another type gives an empty text
  // and no flags instead of an error.
  it.each([
    {
      name: 'keyCertSign and cRLSign',
      value: bits(0x06),
      bitString: '0x6',
      keyCertSign: true,
      decipherOnly: false,
    },
    {
      name: 'decipherOnly',
      value: bits(0, 0x80),
      bitString: '0x8000',
      keyCertSign: false,
      decipherOnly: true,
    },
    { name: 'no bit', value: bits(), bitString: '0x0', keyCertSign: false, decipherOnly: false },
    {
      name: 'a value of another type',
      value: new asn1js.Integer({ value: 6 }),
      bitString: '',
      keyCertSign: false,
      decipherOnly: false,
    },
  ])('reads a key usage of $name', async ({ value, name: _, ...expected }) => {
    expect(await only('2.5.29.15', value)).toMatchObject({ name: 'KeyUsage', ...expected });
  });

  it('keeps an unknown extension under its OID, and writes no flag that the encoding leaves out', async () => {
    const oid = '1.2.840.113635.100.6.1.1';
    const unknown = await only(oid, new asn1js.Null());
    expect(unknown).toMatchObject({ name: oid, oid, critical: false, hexValue: '0500' });
    // `hexValue` is only the encoded null, while `value` is the whole extension. No boolean stands
    // between the OID and the octet string, because DER leaves out a critical flag that is false.
    expect(unknown?.value).toBe('3010060a2a864886f7636406010104020500');
  });

  it('reads numbers, and constraints that leave everything out', async () => {
    expect(await only('2.5.29.20', new asn1js.Integer({ value: 300 }))).toMatchObject({ cRLNumber: 300 });
    const constraints = { name: 'BasicConstraints', ca: false, pathLenConstraint: 0 };
    expect(await only('2.5.29.19', new asn1js.Sequence())).toMatchObject(constraints);
  });

  it('is not held up by numbers of some megabytes', async () => {
    // Bytes of 0x7f have a clear top bit, so this is one positive integer of three million bytes.
    // Turning it into decimal digits in a simple way would take time that grows with the square of
    // its length.
    const number = new asn1js.Integer({ valueHex: new Uint8Array(3_000_000).fill(0x7f) });
    const { certificate } = await issue({
      subject: [['CN', 'Alice']],
      extensions: [
        extension('2.5.29.20', number),
        extension('2.5.29.19', new asn1js.Sequence({ value: [number] })),
      ],
    });
    const start = process.cpuUsage();
    expect(Certificate.convert(certificate).extensions).toHaveLength(2);
    // `cpuUsage` counts in microseconds, so the limit is two seconds. The certificate is issued
    // before the count starts.
    expect(process.cpuUsage(start).user).toBeLessThan(2_000_000);
  });

  const sequence = (...value: asn1js.BaseBlock[]) => new asn1js.Sequence({ value });
  // Tag class 3 is context-specific in asn1js. This wraps whole elements, while `text` below puts
  // raw bytes directly under the tag.
  const tagged = (tagNumber: number, ...value: asn1js.BaseBlock[]) =>
    new asn1js.Constructed({ idBlock: { tagClass: 3, tagNumber }, value });
  const text = (tagNumber: number, value: string) =>
    new asn1js.Primitive({ idBlock: { tagClass: 3, tagNumber }, valueHex: Buffer.from(value) });
  // Tag 2 is a DNS name among the general names.
  const name = () => text(2, 'a.example');
  // `commonName` is declared further down, which works because this function is called only once
  // the tests run.
  const directoryName = () =>
    tagged(4, new pkijs.RelativeDistinguishedNames({ typesAndValues: [commonName] }).toSchema());
  const commonName = new pkijs.AttributeTypeAndValue({
    type: '2.5.4.3',
    value: new asn1js.Utf8String({ value: 'a' }),
  });

  // Tag 0 is the minimum, 0 by default, and tag 1 the optional maximum. With implicit tags the
  // content is the bare number, so the byte 01 means 1. The last case has a complete integer
  // inside the tag, and it must be read as 1 too.
  it.each([
    { limits: 'none', members: [], minimum: 0 },
    { limits: 'the default written out', members: [text(0, '\0')], minimum: 0 },
    {
      limits: 'a minimum and a maximum',
      members: [text(0, '\x01'), text(1, '\x02')],
      minimum: 1,
      maximum: 2,
    },
    { limits: 'a wrapped number', members: [tagged(0, new asn1js.Integer({ value: 1 }))], minimum: 1 },
  ])('reads name constraints with limits: $limits', async ({ members, limits: _, ...expected }) => {
    const base = { type: 2, value: 'a.example' };
    expect(await only('2.5.29.30', sequence(tagged(0, sequence(name(), ...members))))).toMatchObject({
      permittedSubtrees: [{ base, ...expected }],
    });
  });

  // `make` runs once per element, so the elements are separate objects.
  const many = (count: number, make: () => asn1js.BaseBlock) => Array.from({ length: count }, make);

  it.each([
    { what: '9,000 names', oid: '2.5.29.17', make: () => sequence(...many(9000, name)) },
    { what: '1,600 directory names', oid: '2.5.29.17', make: () => sequence(...many(1600, directoryName)) },
    {
      what: '4,500 subtrees',
      oid: '2.5.29.30',
      // The outer tag 0 marks the permitted subtrees.
      make: () => sequence(tagged(0, ...many(4500, () => sequence(name())))),
    },
    {
      what: '2,400 distribution points',
      oid: '2.5.29.31',
      // From the outside in, the tags are the distribution point field, its full name and then the
      // DNS name.
      make: () => sequence(...many(2400, () => sequence(tagged(0, tagged(0, name()))))),
    },
    {
      what: '9,000 issuers of the authority',
      oid: '2.5.29.35',
      // Tag 1 holds the names of the authority's issuer.
      make: () => sequence(tagged(1, ...many(9000, name))),
    },
    {
      what: '3,000 access points',
      oid: '1.3.6.1.5.5.7.1.1',
      make: () =>
        sequence(...many(3000, () => sequence(new asn1js.ObjectIdentifier({ value: '1.2' }), name()))),
    },
  ])('is not held up by $what', async ({ oid, make }) => {
    // Building the value comes before the clock starts, so only decoding is measured.
    const crowded = extension(oid, make());
    const usedMs = startCpuClock();
    // An unknown extension is named by its OID. Another name shows that the value was really
    // decoded and not merely passed through quickly.
    expect(Extension.create(crowded).name).not.toBe(oid);
    expect(usedMs()).toBeLessThan(1000);
  });

  // Unlike key usage, a wrong type here makes the conversion of the whole certificate fail.
  it('fails the certificate when a value is not what its OID asks for', async () => {
    await expect(only('2.5.29.17', new asn1js.Integer({ value: 1 }))).rejects.toThrow(/AltName/);
  });

  // Here the record is still made, and the error comes only when the identifier is asked for.
  it('refuses a subject key identifier that is no octet string', async () => {
    const record = await recordOf({ extensions: [extension('2.5.29.14', new asn1js.Null())] });
    expect(() => record.getSubjectKeyIdentifier()).toThrow('Invalid SubjectKeyIdentifier format');
  });
});

describe('damaged bytes', () => {
  it('are refused with the reason', async () => {
    const der = toDer((await issue({ subject: [['CN', 'Alice']] })).certificate);
    // The outer length still announces the 20 bytes that were cut off, so the structure is
    // incomplete.
    expect(() => parse(der.subarray(0, der.length - 20))).toThrow('Failed to parse certificate');
    expect(() => parse(new Uint8Array())).toThrow('Failed to parse certificate');
    // An empty sequence is valid ASN.1 but lacks the parts of a certificate, so it fails at a
    // later check with another message.
    expect(() => parse(new Uint8Array(new asn1js.Sequence().toBER()))).toThrow(/not verified/);
  });
});
