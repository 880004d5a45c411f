/*
 * Tests the verification of signed messages, from the signature up to the trust in the signer, and
 * the lookup of a script's signer. Messages come from the openssl command or from the testbed's
 * sign() and stamp(). The identities are issued once before the tests, with dates relative to now,
 * and the groups share them. The chain checks pose as a platform through environment variables and
 * then meet either the testbed's tool or a mocked shellExec.runCmd(). Since CMS.verify() answers a
 * failed verification with one general text, tests that need the reason call the inner functions
 * directly.
 */
import { execFileSync } from 'node:child_process';
import { X509Certificate } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import * as asn1js from 'asn1js';
import * as pkijs from 'pkijs';
import { afterEach, beforeAll, describe, expect, it, vi } from 'vitest';
import { withHeldFiles } from '../../testbed/harness/held-files';
import { type CertificateRequest, type Identity, issue, toDer } from '../../testbed/world/certificates';
import { sign, stamp, toBase64 } from '../../testbed/world/cms';
import { TEMP_DIR } from '../core/context-utils';
import { type CmdResponse, type ProgramCommand, shellExec } from '../core/shell-exec';
import { CMS } from './cms';
import { toPem } from './pem';

// Vitest hoists this call above the imports, so the factory has to load held-files by itself and
// can't use the import above.
vi.mock(import('node:fs/promises'), async (original) =>
  (await import('../../testbed/harness/held-files')).holdable(original),
);

/**
 * The letters ü and ß take two bytes each in UTF-8, so content decoded in another way would not
 * compare equal.
 */
const SCRIPT = '#!/bin/sh\necho "Grüße"\n';
const DAY_MS = 24 * 60 * 60 * 1000;
const TIME_STAMPING = '1.3.6.1.5.5.7.3.8';
const REFUSED = { success: false, error: 'CMS signature verification failed', content: '' };

/**
 * Cut to whole seconds, because the times in these certificates carry no milliseconds. At
 * 12:00:00.700, days(-10) is 12:00:00.000 ten days ago. The tests at the very end of a validity
 * depend on that.
 */
const days = (count: number) => new Date(Math.floor(Date.now() / 1000) * 1000 + count * DAY_MS);
const pem = ({ certificate }: Identity) => toPem(Buffer.from(toDer(certificate)).toString('base64'));
const base64 = (file: string | Buffer) => Buffer.from(file as string).toString('base64');

/** Poses as another system; on macOS with the tool "security" of the testbed. */
function poseAs(platform: 'mac' | 'win' | 'lin'): void {
  // The stubs outlast a test, as the afterEach() below restores mocks and not the environment. A
  // group that depends on a platform therefore poses anew before its own tests.
  vi.stubEnv('NODE_ENV', 'development');
  vi.stubEnv('HKW_PLATFORM', platform);
}

let root: Identity;
let authority: Identity;
let signer: Identity;
let expiredSigner: Identity;
let tsa: Identity;

/** A certificate below the trusted intermediate authority. */
const issued = (name: string, request: Partial<CertificateRequest> = {}) =>
  issue({ subject: [['CN', name]], issuer: authority, ...request });

// The order matters: an issuer must exist before what it issues. The two signers share their
// subject and issuer and differ in the serial, which is what tells them apart in a lookup by
// issuer.
beforeAll(async () => {
  const longLived = { notBefore: days(-400), notAfter: days(400), isCA: true };
  root = await issue({ subject: [['CN', 'Root']], ...longLived });
  authority = await issue({ subject: [['CN', 'Authority']], issuer: root, ...longLived });
  signer = await issued('Signer', { serial: 10 });
  // Valid from day -100 to day -10. The tests stamp on day -20 to be inside that time and on day
  // -101 to be just before it.
  expiredSigner = await issued('Signer', { serial: 11, notBefore: days(-100), notAfter: days(-10) });
  // Its time covers day -101 as well, so a stamp of that day can fail only for the dates of the
  // signer, not for those of the stamping authority.
  tsa = await issued('TSA', {
    serial: 12,
    notBefore: days(-200),
    notAfter: days(200),
    purposes: [TIME_STAMPING],
  });

  // Only the root is made known as trusted. The intermediate authority has to come out of the
  // message.
  const roots = join(homedir(), 'roots.pem');
  writeFileSync(roots, pem(root));
  vi.stubEnv('HKW_OVERRIDE_CUSTOM_PP_SIGNER_ROOT', roots);
  // The folder goes first in PATH, so its tools win over those of the system with the same name.
  vi.stubEnv('PATH', `${join(import.meta.dirname, '../../testbed/mac-tools')}:${process.env.PATH}`);
  // Vitest runs a function returned from beforeAll() as the teardown.
  return () => vi.unstubAllEnvs();
});

afterEach(() => vi.restoreAllMocks());

describe('a message signed by openssl', () => {
  const folder = join(homedir(), 'openssl');
  // With no encoding given, execFileSync() returns the output as a Buffer, which keeps DER intact.
  const openssl = (...args: string[]) => execFileSync('openssl', args, { cwd: folder, stdio: 'pipe' });
  // The option -nodetach puts the script into the message, and -binary keeps its line ends as they
  // are. Without -out the message goes to the output, where openssl() picks it up.
  const signScript = (form: 'DER' | 'PEM', ...options: string[]) =>
    openssl(
      ...['cms', '-sign', '-binary', '-nodetach', '-in', 'script', '-outform', form],
      ...['-signer', 'cert.pem', '-inkey', 'key.pem', ...options],
    );

  beforeAll(() => {
    mkdirSync(folder);
    // One SCRIPT has 25 bytes, so this makes 75,000: enough for -stream to write the content in
    // more than one piece.
    writeFileSync(join(folder, 'script'), SCRIPT.repeat(3000));
    openssl(
      ...['req', '-x509', '-newkey', 'rsa:2048', '-nodes', '-keyout', 'key.pem', '-out', 'cert.pem'],
      ...['-subj', '/CN=Alice'],
    );
  });

  // The options lead down different paths. A key identifier makes a SignerInfo of version 3, found
  // by byKeyIdentifier(). Without attributes, assertPlainContent() decides, and the script passes
  // because it begins with # and not with the tag of a SEQUENCE or SET.
  it.each([
    { name: 'naming its signer by issuer', options: [] },
    { name: 'naming its signer by key identifier', options: ['-keyid'] },
    { name: 'written as a stream', options: ['-stream'] },
    { name: 'without signed attributes', options: ['-noattr'] },
    { name: 'with a PSS signature', options: ['-keyopt', 'rsa_padding_mode:pss'] },
  ])('gives back its text: $name', async ({ options }) => {
    const cms = signScript('DER', ...options).toString('base64');
    // The second argument leaves out the chain check, which the self-signed certificate of Alice
    // couldn't pass.
    const result = await CMS.verify(cms, false);
    expect(result).toEqual({ success: true, error: '', content: SCRIPT.repeat(3000) });
  });

  it('may come as PEM with either label, as text or as base64 of the text', async () => {
    const cms = signScript('PEM').toString();
    expect(cms).toContain('-----BEGIN CMS-----');
    // The replacement meets the BEGIN and the END line alike, so the labels still match each
    // other.
    for (const text of [cms, cms.replaceAll(' CMS-', ' PKCS7-')]) {
      expect((await CMS.verify(text, false)).success).toBe(true);
      expect((await CMS.verify(base64(text), false)).success).toBe(true);
      // Here the byte order mark is inside the base64. It has to go before the text is tested for
      // its armour.
      expect((await CMS.verify(base64(`\uFEFF${text}`), false)).success).toBe(true);
    }
  });
});

describe('a signed message', () => {
  // Signers and certificates are given apart, so that a message can lack the certificate of a
  // signer or carry one more.
  const signed = async (signers: Identity[], certificates = signers) =>
    sign(
      SCRIPT,
      signers,
      certificates.map(({ certificate }) => certificate),
    );

  it('verifies through the second signer when the first one is unknown or of an odd version', async () => {
    const stranger = await issued('Stranger', { serial: 99 });
    // For the first signer extractSignerCert() finds no certificate, and for version 2 it throws.
    // Neither may end the search before the third entry, the good one.
    const message = await signed([stranger, { ...signer, version: 2 } as Identity, signer], [signer]);
    expect(await CMS.verify(toBase64(message), false)).toEqual({ success: true, error: '', content: SCRIPT });
  });

  it('fails when its text was changed', async () => {
    const message = await signed([signer]);
    // The signer info stays as it was and still holds the digest of SCRIPT, while the content is
    // now another.
    message.encapContentInfo = (await sign('rm -rf ~', [signer], [])).encapContentInfo;
    expect(await CMS.verify(toBase64(message), false)).toEqual(REFUSED);
    await expect(CMS.verifySignature(message, 0)).rejects.toThrow(/digest/);
  });

  it('is checked with the key of the certificate that its record lookup finds, and no other', async () => {
    // Both issuers read alike in a record, which drops the attribute 2.5.4.97.
    const shadow = await issue({
      subject: [
        ['CN', 'Authority'],
        ['2.5.4.97', 'X'],
      ],
      isCA: true,
    });
    // Issuer text and serial 10 equal those of the real signer, but the key is another.
    const attacker = await issue({ subject: [['CN', 'Signer']], issuer: shadow, serial: 10 });
    // The real certificate stands first, so the lookup returns it, while the signature was made
    // with the other key. Verified with the key of the certificate found, it must fail.
    const forged = await signed([attacker], [signer, attacker]);
    expect(await CMS.verify(toBase64(forged), false)).toEqual(REFUSED);
  });

  it('is no time stamp under another name', async () => {
    const message = await signed([signer]);
    await stamp(message, tsa, new Date(), []);
    const [token] = message.signerInfos[0]!.unsignedAttrs!.attributes[0]!.values;
    // Takes the token out of its attribute and unwraps it, to present it as a message of its own.
    const stolen = new pkijs.SignedData({ schema: new pkijs.ContentInfo({ schema: token }).content });
    expect(await CMS.verify(toBase64(stolen), false)).toEqual(REFUSED);
    // Under the new label the content type no longer equals the one in the signed attributes, so
    // assertSignedAsContent() refuses it.
    stolen.encapContentInfo.eContentType = pkijs.ContentInfo.DATA;
    expect(await CMS.verify(toBase64(stolen), false)).toEqual(REFUSED);
  });

  // Each row yields bytes together with a true signature over them. Put into a message without
  // signed attributes, where the signature covers just the content, it would verify by
  // cryptography alone. Only the look at the first bytes of the content stops it.
  it.each([
    {
      name: 'the attributes of another message',
      forge: async () => {
        // Parsed back from bytes, because the toolkit then keeps the attributes in encodedValue in
        // the form that was signed: a SET, beginning with 0x31.
        const { signerInfos } = CMS.parseCms(Buffer.from(toBase64(await signed([signer])), 'base64'));
        const { signedAttrs, signatureAlgorithm, signature } = signerInfos[0]!;
        return { by: signer, content: signedAttrs!.encodedValue, signatureAlgorithm, signature };
      },
    },
    {
      name: 'a certificate that the signer issued',
      forge: async () => {
        const { tbsView, signatureAlgorithm, signatureValue } = signer.certificate;
        // A certificate keeps its signature in a BIT STRING, a signer info in an OCTET STRING.
        const signature = new asn1js.OctetString({ valueHex: signatureValue.valueBlock.valueHex });
        // The signer's certificate was signed by the authority, so that is who must appear as the
        // signer here. The copy gives a buffer with exactly these bytes, since a view may lie
        // within a larger one.
        return { by: authority, content: new Uint8Array(tbsView).buffer, signatureAlgorithm, signature };
      },
    },
  ])('is not made from a true signature on $name', async ({ forge }) => {
    const { by, content, signatureAlgorithm, signature } = await forge();
    const forged = await sign(new Uint8Array(content), [by], [by.certificate]);
    const { version, sid, digestAlgorithm } = forged.signerInfos[0]!;
    // Rebuilt without signedAttrs and with the borrowed signature; only the naming of the signer
    // and the digest algorithm stay from sign().
    forged.signerInfos = [
      new pkijs.SignerInfo({ version, sid, digestAlgorithm, signatureAlgorithm, signature }),
    ];
    expect(await CMS.verify(toBase64(forged), false)).toEqual(REFUSED);
    // Makes sure that the rule about structures is the reason, and not a signature that fails
    // anyway.
    await expect(CMS.verifySignature(forged, 0)).rejects.toThrow('was not signed as a message');
  });

  // Trouble in reading a message is reported with its own text, unlike a failed verification. For
  // plain text any message will do.
  it.each([
    { name: 'cut off', change: (text: string) => text.slice(0, 400), error: /Invalid ASN.1/ },
    { name: 'no base64', change: () => '%', error: /base64/ },
    { name: 'empty', change: () => '', error: /Invalid ASN.1/ },
    { name: 'plain text', change: () => base64(SCRIPT), error: /./ },
    {
      name: 'nested a million times',
      // The two bytes open a SEQUENCE of unknown length. Repeated over 2,000,000 bytes they open a
      // million of them, one in the other, and close none.
      change: () => base64(Buffer.alloc(2_000_000, '3080', 'hex')),
      error: /Invalid ASN.1/,
    },
    {
      name: 'of another type',
      change: () => contentInfo('1.2.840.113549.1.7.3'),
      error: /^Undefined contentType=1.2.840.113549.1.7.3, expectation is SignedData$/,
    },
    {
      name: 'without signers',
      change: () => toBase64(new pkijs.SignedData({ version: 1, encapContentInfo: DATA })),
      error: /^Invalid CMS: No signerInfos found in signedData$/,
    },
  ])('that is damaged gets an answer within a second: $name', async ({ change, error }) => {
    const text = toBase64(await signed([signer]));
    const start = process.cpuUsage();
    const result = await CMS.verify(change(text));
    // The figures are microseconds, so the limit is one second. Processor time is measured and not
    // the clock, so that a busy machine doesn't fail the test.
    expect(process.cpuUsage(start).user).toBeLessThan(1_000_000);
    expect(result).toEqual({ success: false, error: expect.stringMatching(error), content: '' });
  });
});

/**
 * Key usage counts its bits from the highest: 0x20 is 0010 0000, which sets bit 2,
 * keyEncipherment. With 5 bits unused, bits 0 to 2 remain, and bit 0 for digital signatures is
 * off.
 */
const KEY_ENCIPHERMENT = new pkijs.Extension({
  extnID: '2.5.29.15',
  extnValue: new asn1js.BitString({ valueHex: Uint8Array.of(0x20).buffer, unusedBits: 5 }).toBER(),
});

/**
 * Used in a table further up, which works because change() runs only in the tests, after the
 * module has been evaluated.
 */
const DATA = new pkijs.EncapsulatedContentInfo({ eContentType: pkijs.ContentInfo.DATA });

function contentInfo(contentType: string): string {
  const info = new pkijs.ContentInfo({ contentType, content: new asn1js.Sequence() });
  return Buffer.from(info.toSchema().toBER()).toString('base64');
}

describe('trust in the signer', () => {
  // The authority goes along, as the chain needs it to reach the root. The default for the
  // stamping identity is read at the call, when tsa has been issued, and it also applies when
  // undefined is passed.
  const message = async (by: Identity, stampedAt?: Date, stampedBy = tsa) => {
    const signedData = await sign(
      SCRIPT,
      [by],
      [by, authority].map(({ certificate }) => certificate),
    );
    if (stampedAt) await stamp(signedData, stampedBy, stampedAt, [authority.certificate]);
    return signedData;
  };
  /** The chain check alone, which tells its reason. */
  const checkChain = async (message: pkijs.SignedData) => {
    const signedData = CMS.parseCms(Buffer.from(toBase64(message), 'base64'));
    const certificates = CMS.extractCertificates(signedData);
    const signerInfo = signedData.signerInfos[0]!;
    const by = CMS.extractSignerCert(signerInfo, certificates)!;
    // A stamp that can't be used comes back as undefined, so the chain check then complains about
    // a missing one.
    await CMS.verifyCaChain(by, certificates, await CMS.extractTimestampInfo(signerInfo));
  };

  it('is refused on Linux, where no chain check exists', async () => {
    poseAs('lin');
    const signedData = await message(signer);
    expect(await CMS.verify(toBase64(signedData))).toEqual(REFUSED);
    await expect(checkChain(signedData)).rejects.toThrow('Not yet implemented.');
  });

  describe('on macOS', () => {
    beforeAll(() => poseAs('mac'));
    // The tool reads certificates from files. They must be gone after a refusal as well as after a
    // success.
    afterEach(() => expect(readdirSync(TEMP_DIR)).toEqual([]));

    it('is given to a certificate below a trusted root, through the authority in the message', async () => {
      const text = toBase64(await message(signer));
      expect(await CMS.verify(text)).toEqual({ success: true, error: '', content: SCRIPT });
    });

    it('is given to a certificate for signing code', async () => {
      const coder = await issued('Coder', { purposes: ['1.3.6.1.5.5.7.3.3'] });
      expect((await CMS.verify(toBase64(await message(coder)))).success).toBe(true);
    });

    it('is asked for a few signers, however many a message has', async () => {
      // The mocked refusal makes verification move on from one signer info to the next. With 100
      // of them, fewer than 50 calls show that there is a limit.
      const run = vi
        .spyOn(shellExec, 'runCmd')
        .mockResolvedValue({ success: false, stdout: '', error: 'CSSMERR_TP_NOT_TRUSTED' });
      const signedData = await message(signer);
      signedData.signerInfos = Array(100).fill(signedData.signerInfos[0]);
      expect(await CMS.verify(toBase64(signedData))).toEqual(REFUSED);
      expect(run.mock.calls.length).toBeLessThan(50);
    });

    it('is given to an expired certificate that signed while it was valid', async () => {
      expect((await CMS.verify(toBase64(await message(expiredSigner, days(-20))))).success).toBe(true);
    });

    // The rows hold functions because Vitest builds the table while it collects the tests, before
    // beforeAll() has issued anything.
    it.each([
      {
        name: 'anybody',
        by: () => issue({ subject: [['CN', 'Signer']] }),
        error: /signer cert CA chain, err=.*NOT_TRUSTED/,
      },
      {
        name: 'a web server',
        by: () => issued('www', { purposes: ['1.3.6.1.5.5.7.3.1'] }),
        error: /not for signing code/,
      },
      {
        name: 'the owner of a certificate for encryption alone',
        by: () => issued('Mail', { extensions: [KEY_ENCIPHERMENT] }),
        error: /not for signing code/,
      },
      { name: 'an expired signer without a time stamp', by: () => expiredSigner, error: /no TST info found/ },
      {
        name: 'somebody whose own certificate has expired, with a true time stamp',
        by: () => issue({ subject: [['CN', 'Signer']], notBefore: days(-100), notAfter: days(-10) }),
        at: () => days(-20),
        error: /signer cert CA chain, err=.*NOT_TRUSTED/,
      },
      {
        name: 'an expired signer with a stamp from an authority that nobody trusts',
        by: () => expiredSigner,
        at: () => days(-20),
        // Purpose and dates are right for a stamp on day -20, so only the missing trust in its
        // issuer is left as a reason.
        stampedBy: () => issue({ subject: [['CN', 'TSA']], notBefore: days(-50), purposes: [TIME_STAMPING] }),
        error: /TSA cert chain, err=.*NOT_TRUSTED/,
      },
    ])('is refused to $name', async ({ by, at, stampedBy, error }) => {
      const signedData = await message(await by(), at?.(), await stampedBy?.());
      expect(await CMS.verify(toBase64(signedData))).toEqual(REFUSED);
      await expect(checkChain(signedData)).rejects.toThrow(error);
    });

    // In the second row the tool answers a plain question with expiry only, and names the
    // revocation once it is asked with a date through -d. The check must not stop at the first
    // answer.
    it.each([
      { name: 'at once', reveal: () => true },
      { name: 'behind its expiry', reveal: (command: readonly string[]) => command.includes('-d') },
    ])('is refused to a revoked certificate with a true time stamp, revoked $name', async ({ reveal }) => {
      const run = vi.spyOn(shellExec, 'runCmd').mockImplementation(async (command) => {
        const revoked = command.includes('-R') && reveal(command as ProgramCommand);
        return { success: false, stdout: '', error: `CSSMERR_TP_CERT_${revoked ? 'REVOKED' : 'EXPIRED'}` };
      });
      await expect(checkChain(await message(expiredSigner, days(-20)))).rejects.toThrow('has been revoked');
      const file = join(TEMP_DIR, 'signer.pem');
      // The first question must ask for revocation and carry no date.
      expect(run).toHaveBeenNthCalledWith(1, ['security', 'verify-cert', '-c', file, '-R', 'ocsp']);
    });
  });

  describe('on Windows', () => {
    beforeAll(() => poseAs('win'));

    // Imitates what the cmdlet prints when it objects: a warning, one status name per line, then
    // False.
    const objections = (...names: string[]) => `WARNING: Chain status:\r\n${names.join('\r\n')}\r\nFalse`;
    const expiry =
      'A required certificate is not within its validity period. 0x800b0101 (-2146762495 CERT_E_EXPIRED)';

    // The three rows about expiry share the same error text, so only the status names in the
    // output tell them apart. Expiry may be excused just when it stands alone. Of the error text
    // only the first line is kept.
    it.each([
      { name: 'a yes', success: true, stdout: 'True', warning: '', error: '' },
      {
        name: 'nothing but expiry',
        stdout: objections('CERT_TRUST_IS_NOT_TIME_VALID'),
        stderr: `${expiry}\r\nAt line:1 char:1`,
        warning: 'Expired signer certificate',
        error: expiry,
      },
      {
        name: 'expiry below an untrusted root',
        stdout: objections('CERT_TRUST_IS_NOT_TIME_VALID', 'CERT_TRUST_IS_UNTRUSTED_ROOT'),
        stderr: expiry,
        warning: '',
        error: `CA chain validation failed with error=${expiry}`,
      },
      {
        name: 'expiry after revocation',
        stdout: objections('CERT_TRUST_IS_NOT_TIME_VALID', 'CERT_TRUST_IS_REVOKED'),
        stderr: expiry,
        warning: '',
        error: 'Signer certificate has been revoked',
      },
      {
        name: 'no cmdlet of that name',
        stdout: '',
        stderr: 'Test-Certificate : not recognized',
        warning: '',
        error: 'CA chain validation failed with error=Test-Certificate : not recognized',
      },
    ])('follows the answer: $name', async ({ success = false, stdout, stderr = '', warning, error }) => {
      let certificate = '';
      const run = vi.spyOn(shellExec, 'runCmd').mockImplementation(async (command): Promise<CmdResponse> => {
        // The file is read during the call, as it is deleted afterwards. Its content is compared
        // with the signer's PEM below.
        const [, path] = /Get-PfxCertificate -LiteralPath '(.*signer_cert\.pem)'/.exec(command as string)!;
        certificate = readFileSync(path!, 'utf8');
        return { success, stdout, error: stderr, code: success ? 0 : 1 };
      });
      // A message without signers, made only to get a certificate record out of it.
      const [record] = CMS.extractCertificates(await sign('', [], [signer.certificate]));
      expect(await CMS.verifySignerCaChain(record!, [])).toEqual({ success, warning, error });
      expect(certificate).toBe(pem(signer));
      expect(run).toHaveBeenCalledWith(expect.any(String), { shellType: 'powershell' });
      expect(readdirSync(TEMP_DIR)).toEqual([]);
    });

    it('leaves no file in the way of the next judgement while a virus scanner holds it', async () => {
      vi.spyOn(shellExec, 'runCmd').mockResolvedValue({ success: true, stdout: 'True', error: '' });
      const [record] = CMS.extractCertificates(await sign('', [], [signer.certificate]));
      await withHeldFiles(() => CMS.verifyCaChainWin(record!));
      expect(readdirSync(TEMP_DIR)).toEqual([]);
    });

    /** Nothing is wrong with any certificate but the dates. */
    const answerByDates = () =>
      vi.spyOn(shellExec, 'runCmd').mockImplementation(async () => {
        // Judges whatever certificate lies in the file at the time of the call, so it serves for
        // the signer and the stamping authority alike.
        const certificate = new X509Certificate(readFileSync(join(TEMP_DIR, 'signer_cert.pem')));
        const success = Date.parse(certificate.validTo) > Date.now();
        return {
          success,
          stdout: success ? 'True' : objections('CERT_TRUST_IS_NOT_TIME_VALID'),
          error: expiry,
        };
      });
    // A function, since expiredSigner doesn't exist yet when the tests are collected.
    const end = () => expiredSigner.certificate.notAfter.value.getTime();

    it('is judged for one certificate at a time', async () => {
      const trusted = pem(signer);
      vi.spyOn(shellExec, 'runCmd').mockImplementation(async () => {
        // Both checks use the same file name. If they overlapped, the wait would give the second
        // one time to replace the file, and the answer for the first would be about the wrong
        // certificate.
        await setTimeout(20);
        const success = readFileSync(join(TEMP_DIR, 'signer_cert.pem'), 'utf8') === trusted;
        return { success, stdout: '', error: '' };
      });
      const records = CMS.extractCertificates(await sign('', [], [tsa.certificate, signer.certificate]));
      const checks = await Promise.all(records.map((record) => CMS.verifyCaChainWin(record)));
      expect(checks.map(({ success }) => success)).toEqual([false, true]);
    });

    it('is given to an expired certificate up to the last second of its time', async () => {
      answerByDates();
      await checkChain(await message(expiredSigner, new Date(end() - 1000)));
    });

    // The end of the validity is exclusive: a second before it passes in the test above, the end
    // itself doesn't. In the third row the stamp lacks the time-stamping purpose, so it counts as
    // none at all.
    it.each([
      { name: 'made when its time ended', at: () => new Date(end()), error: 'TST timestamp is not valid' },
      { name: 'from before its time', at: () => days(-101), error: 'TST timestamp is not valid' },
      {
        name: 'by a certificate for something else',
        at: () => days(-20),
        by: () => issued('Web server', { notBefore: days(-200), purposes: ['1.3.6.1.5.5.7.3.1'] }),
        error: 'no TST info found',
      },
      {
        name: 'by an authority whose certificate has expired too',
        at: () => days(-20),
        // Valid on day -20, when it stamped, but over since day -5, so the mocked answer for its
        // own certificate is False.
        by: () => issued('TSA', { notBefore: days(-50), notAfter: days(-5), purposes: [TIME_STAMPING] }),
        error: 'Failed to verify the TSA cert chain',
      },
    ])('is refused to an expired certificate with a time stamp $name', async ({ at, by, error }) => {
      answerByDates();
      await expect(checkChain(await message(expiredSigner, at(), await by?.()))).rejects.toThrow(error);
    });

    it('is refused to an expired certificate with the time stamp of another signature', async () => {
      answerByDates();
      const forged = await message(expiredSigner);
      // Unsigned attributes aren't covered by the signature, so they can be moved without breaking
      // it. The stamp, however, covers the signature value of the message it came from.
      forged.signerInfos[0]!.unsignedAttrs = (await message(expiredSigner, days(-20)))
        .signerInfos[0]!.unsignedAttrs;
      await expect(checkChain(forged)).rejects.toThrow('no TST info found');
    });
  });
});

describe('the signature block of a PowerShell script', () => {
  const script = async (lineEnd: string) => {
    // The authority stands first, so taking simply the first certificate would give the wrong
    // name.
    const message = toBase64(await sign('hash', [signer], [authority.certificate, signer.certificate]));
    // The base64 is cut into pieces of at most 64 characters, each behind a comment sign, as the
    // block has to be a comment to PowerShell.
    const lines = message.match(/.{1,64}/g)!.map((line) => `# ${line}`);
    const block = ['# SIG # Begin signature block', ...lines, '# SIG # End signature block', ''];
    return ['Write-Host "Grüße"', '', ...block].join(lineEnd);
  };

  it.each([{ lineEnd: '\r\n' }, { lineEnd: '\n' }])(
    'names the signer, lines ending in $lineEnd',
    async ({ lineEnd }) => {
      const certificate = await CMS.getSignerCertificate(base64(await script(lineEnd)));
      expect(certificate?.getSubjectStr()).toBe('CN=Signer');
    },
  );

  // The damage changes the start of the base64: MII stands for the bytes 0x30 0x82, a SEQUENCE
  // with a long length, and AAA for zeros. The answer is null and not an exception.
  it.each([
    { name: 'no block', change: () => 'Write-Host' },
    { name: 'no end', change: (text: string) => text.replace('# SIG # End', '') },
    { name: 'the end first', change: (text: string) => `# SIG # End signature block\n${text}` },
    { name: 'a damaged block', change: (text: string) => text.replace('# MII', '# AAA') },
  ])('gives nobody for $name', async ({ change }) => {
    expect(await CMS.getSignerCertificate(base64(change(await script('\n'))))).toBeNull();
  });
});
