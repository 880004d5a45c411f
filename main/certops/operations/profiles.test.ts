/*
 * Obtains a certificate for each active example profile that is not for import, then compares it
 * with that profile. The certificate goes from obtain() to a file that the openssl command can
 * read, and the printed text comes back through read() and readContents(). Keys that are not
 * post-quantum are checked by their chain and their size in bits. Post-quantum keys have their raw
 * bytes read with pkijs instead, and a signature made on the token proves that the key works.
 */
import { spawnSync } from 'node:child_process';
import { X509Certificate } from 'node:crypto';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import * as pkijs from 'pkijs';
import { expect, it } from 'vitest';
import { EnrollStatus, ProfileStatus } from '../../../common/enums';
import { isPostQuantum } from '../../../common/key-family';
import { findPostQuantumSigner } from '../../../testbed/world/authority/signatures';
import { decide } from '../../../testbed/world/control';
import { exampleProfiles } from '../../../testbed/world/example/profiles';
import type { Certificate } from '../../pki/certificate';
import { HksCertManager } from '../../server/records/hks-cert-manager';
import { contentsOf, inputs } from '../request-contents/example-contents.fixture';
import { logIn, profileNamed, registry, signInOnce, token, world } from './computer.fixture';

signInOnce('tomas');

/**
 * mkdtempSync adds random characters, so each run has its own folder and fixed names such as
 * issuer.pem can't clash between runs. Within one run, each profile overwrites issuer.pem.
 */
const folder = mkdtempSync(join(homedir(), 'profiles-'));
const DAY_MS = 86_400_000;
const available = exampleProfiles([]).filter(
  ({ isForImport, status }) => !isForImport && status === ProfileStatus.ACTIVE,
);

it.each(available)('the certificate of $name holds what the profile says', async (profile) => {
  await logIn();
  const certificate = await obtain(profile.name);
  const { pem, keyType } = certificate;
  const own = new X509Certificate(Buffer.from(pem, 'base64'));
  const file = write(`${profile.id}.pem`, own);
  const issuers = await Promise.all((['rsa', 'ecdsa'] as const).map((id) => world.authorities.get(id)));
  // checkIssued() compares names and other metadata but no signature, hence the verify() below. If
  // neither authority matches, issuer is undefined and the test fails there.
  const [issuer] = issuers
    .map((each) => new X509Certificate(Buffer.from(each.certificate.toSchema().toBER())))
    .filter((each) => own.checkIssued(each));
  expect(own.verify(issuer!.publicKey)).toBe(true);
  // OpenSSL 3.0 reads no post-quantum keys, and refuses their certificates for it.
  if (!isPostQuantum(keyType)) {
    // The issuer is handed over as untrusted: OpenSSL may use it to build the path, but the path
    // has to end at a certificate in caFile.
    const chain = ['-CAfile', world.caFile, '-untrusted', write('issuer.pem', issuer!)];
    expect(openssl('verify', ...chain, file)).toBe(`${file}: OK\n`);
  }

  const { signature, subjectPublicKeyInfo, validity } = profile.x509;
  const text = openssl('x509', '-in', file, '-noout', '-text', '-nameopt', 'utf8,sep_comma_plus');
  expect(readContents(text)).toBe(contentsOf(profile.name));
  // The two sides differ in case and hyphens: "ecdsa-with-SHA256" becomes "ecdsawithsha256". For
  // PSS, OpenSSL prints the same name whatever the hash, so the hash isn't compared here.
  expect(
    read(text, /Signature Algorithm: (\S+)/)
      .replaceAll('-', '')
      .toLowerCase(),
  ).toBe(signature!.name.endsWith('PSS') ? 'rsassapss' : signature!.name.toLowerCase());
  // Rounding forgives small differences: one second less than 365 days is 364.99999 and counts as
  // 365.
  const days = (Date.parse(own.validTo) - Date.parse(own.validFrom)) / DAY_MS;
  expect(Math.round(days)).toBe(validity!.days);

  const { algorithm, subjectPublicKey } = pkijs.Certificate.fromBER(own.raw).subjectPublicKeyInfo;
  const key = subjectPublicKey.valueBlock.valueHexView;
  if (!isPostQuantum(keyType)) {
    expect(Number(read(text, /Public-Key: \((\d+) bit\)/))).toBe(subjectPublicKeyInfo!.keySize);
    return;
  }
  // Here keySize is the length of the raw key in bytes, whereas above it is a number of bits.
  expect([algorithm.algorithmId, key.length]).toEqual([
    subjectPublicKeyInfo!.algorithm.oid,
    subjectPublicKeyInfo!.keySize,
  ]);
  const data = Buffer.from('Hello');
  const { datab64 } = await token.sign({
    certId: certificate.id,
    sigAlgo: keyType,
    format: keyType,
    datab64: data.toString('base64'),
  });
  const signer = findPostQuantumSigner(algorithm.algorithmId)!;
  // The key comes from the certificate and the signature from the token, so this passes only if
  // the two belong together.
  expect(signer.verify(Buffer.from(datab64, 'base64'), data, new Uint8Array(key))).toBe(true);
});

/** As the user would: some requests have to be approved, and their certificates resumed. */
async function obtain(name: string): Promise<Certificate> {
  const { id: profileId } = profileNamed(name);
  // Of two entries with the same name the later one wins, so this address replaces any in the
  // inputs.
  const nvp = new Map([...inputs, ['requestor-email', 'tomas@example.com']]);
  let result = await registry.enroll({ tokenId: token.id, profileId, nvp, tncAccepted: true });
  if (result.status === EnrollStatus.PENDING) {
    await decide(world, result.enrollmentId, EnrollStatus.ISSUED);
    // resume() wants the id of the certificate's record, which the answer to the request isn't
    // used for, so it is looked up by profile after the approval.
    const [record] = await HksCertManager.getInstance().getAllByProfileId(profileId, false, true);
    result = await registry.resume({ tokenId: token.id, profileId, hksCertId: record!.id });
  }
  expect(result).toMatchObject({ success: true, error: '' });
  return registry.get(result.certId, token.id)!;
}

function write(name: string, certificate: X509Certificate): string {
  writeFileSync(join(folder, name), certificate.toString());
  return join(folder, name);
}

/** Without what the authorities add to each certificate, and what only they can know. */
function readContents(text: string): string {
  // Without a match the result reads " undefined", so the comparison fails instead of passing on
  // empty text.
  const [, subject = '', extensions] =
    /Subject: ([^\n]*)\n.*X509v3 extensions:(.*?)\s+X509v3 Subject Key Identifier/s.exec(text) ?? [];
  // The pattern is tied to the end of the subject, so the same attributes elsewhere would stay and
  // show up as a difference.
  const requested = subject.replace(/,serialNumber=[-\da-f]{36},UID=tomas$/, '');
  return `${requested} ${extensions}`.replace(/\s+/g, ' ');
}

/**
 * No match gives an empty string, which Number() turns into 0, so a missing key size fails the
 * comparison.
 */
const read = (text: string, pattern: RegExp) => pattern.exec(text)?.[1] ?? '';

function openssl(...args: string[]): string {
  const { stdout, stderr } = spawnSync('openssl', args, { encoding: 'utf8' });
  // When OpenSSL prints nothing but an error, its message takes part in the comparison and is seen
  // in the failed test.
  return stdout || stderr;
}
