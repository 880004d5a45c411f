/*
 * Starts one world and plays a registered computer against it, through enrolment, renewal,
 * recovery, approval and revocation. Node's crypto and the openssl program judge the results
 * independently, so openssl has to be installed. The tests share the world and its state, which
 * control requests change from outside, and inside a test the later steps build on what the
 * earlier ones have left.
 */
import { execFile, execFileSync } from 'node:child_process';
import { createHash, createPublicKey, X509Certificate } from 'node:crypto';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { PQCAlgorithms } from '../../common/pqc-algorithms';
import { type IssuedCertificate, RENEWAL_PROOF } from '../../common/web-service';
import { Computer, openBag } from './computer.fixture';
import { type RunningWorld, startWorld } from './index';
import { createClassicalKey, createPostQuantumKey, type TestKey } from './requests.fixture';

const folder = mkdtempSync(join(tmpdir(), 'world-'));
let world: RunningWorld;
/**
 * Takes a function, because world has no value until beforeAll has run.
 */
const computer = new Computer(() => world);

beforeAll(async () => {
  world = await startWorld({ folder });
  await computer.register({ accessToken: await computer.getToken('tomas') });
});
afterAll(() => world.stop());

const control = (path: string, body: object) =>
  fetch(`${world.address}/control${path}`, { method: 'PUT', body: JSON.stringify(body) });

describe('issuing', () => {
  // The last member is missing for post-quantum keys, whose proofs name no classical algorithm.
  const kinds: [profile: string, createKey: () => TestKey, signatureAlgorithm?: string][] = [
    ['Sign-in', () => createClassicalKey('rsa'), 'sha256WithRSAEncryption'],
    ['Documents', () => createClassicalKey('rsa-pss'), 'sha256WithRSASSAPSS'],
    ['Elliptic curve', () => createClassicalKey('P-256'), 'ecdsaWithSha256'],
    ['ML-DSA', () => createPostQuantumKey(PQCAlgorithms.MLDSA_65.oid)],
    ['SLH-DSA', () => createPostQuantumKey(PQCAlgorithms.SLHDSA_SHA2_128f.oid)],
  ];

  it.each(kinds)('certifies and renews keys for "%s"', async (profile, createKey, signatureAlgorithm) => {
    const oldKey = createKey();
    const old = await computer.enroll(profile, oldKey);
    // The certificate comes first and its issuer next, the order in which packCertificates lays
    // them out.
    const [own, issuer] = openBag(old.cert).map((pem) => new X509Certificate(pem));
    expect(own!.verify(issuer!.publicKey)).toBe(true);
    expect(createHash('sha256').update(own!.raw).digest('hex')).toBe(old.thumbprintSha256);

    const [record] = await computer.ask('GET', `/cert?thumbprintSha256=${old.thumbprintSha256}`);
    const renewal = { certId: record.id, csr: createKey().csr, tncAccepted: true };
    const { id: enrollmentId } = await computer.ask('POST', '/cert/renewal-enrollment', renewal);
    // A renewal needs a signature over RENEWAL_PROOF by the key that is being replaced. The key is
    // a parameter, so that the test can also send a proof by an unrelated one.
    const proofBy = (key: TestKey) => ({
      enrollmentId,
      toBeSignedString: RENEWAL_PROOF,
      signatureBase64: Buffer.from(key.sign(Buffer.from(RENEWAL_PROOF))).toString('base64'),
      signatureAlgorithm,
    });
    // Comes before the right proof and uses the same enrolment, which shows that a refused proof
    // leaves it usable.
    expect(await computer.call('POST', '/cert/renewal', proofBy(createKey()))).toMatchObject({ status: 403 });
    const renewed = await computer.ask('POST', '/cert/renewal', proofBy(oldKey));
    expect(new X509Certificate(openBag(renewed.cert)[0]!).subject).toBe(own!.subject);
    expect(await computer.ask('GET', `/cert/${record.id}`)).toMatchObject({ isRenewed: true });
  });

  it('keeps escrowed keys, and gives them back to a second computer and on recovery', async () => {
    const first = await computer.enroll('Email encryption', createClassicalKey('rsa'));
    const second = await computer.enroll('Email encryption', createClassicalKey('rsa'));
    const recovered = await computer.ask('POST', '/cert/recovery', { certId: second.recoverCertExtId });
    // Has openssl open the container with its password and print the private key unencrypted, then
    // derives the public half from it. Equal public keys mean the same key pair, though the
    // containers have different passwords.
    const publicKeyIn = ({ cert, p12Password }: IssuedCertificate) => {
      const args = ['pkcs12', '-nodes', '-nocerts', '-passin', `pass:${p12Password}`];
      const key = execFileSync('openssl', args, { input: Buffer.from(cert, 'base64') });
      return createPublicKey(key).export({ type: 'spki', format: 'pem' });
    };
    expect(publicKeyIn(second)).toBe(publicKeyIn(first));
    expect(publicKeyIn(recovered)).toBe(publicKeyIn(first));
    expect(recovered.p12Password).not.toBe(first.p12Password);
  });

  it('waits for approval, and then leaves the certificate to be resumed', async () => {
    const { id, status } = await computer.ask('POST', '/cert/enrollment', {
      profileId: computer.profileId('Visitor network'),
      csr: createClassicalKey('P-384').csr,
      requestorEmail: 'tomas@example.com',
    });
    expect(status).toBe('PENDING');
    // Fetching the certificate too early must fail with 409; the control request below then plays
    // the part of the approval.
    expect(await computer.call('POST', '/cert/issuance', { enrollmentId: id })).toMatchObject({
      status: 409,
    });
    await control(`/enrollment/${id}`, { status: 'ISSUED' });
    const [record] = await computer.ask('GET', `/cert?enrollmentId=${id}`);
    expect(record.needResume).toBe(true);
    expect(await computer.ask('PUT', `/cert/${record.id}/resumed`)).toMatchObject({ needResume: false });
  });

  // Made while the tests are being collected, before beforeAll runs; making a request needs no
  // running world.
  const rsa = createClassicalKey('rsa').csr;
  const spoiled = Buffer.from(rsa.replace(/-----[^-]+-----|\s/g, ''), 'base64');
  // The signature is the last part of a PKCS#10 request, so flipping the lowest bit of the last
  // byte spoils it and leaves the structure readable. Damage further up could bring the refusal
  // for an unreadable request instead of the one about the signature.
  spoiled[spoiled.length - 1]! ^= 1;
  it.each([
    ['terms that nobody has accepted', 'Documents', { csr: rsa }, 'terms and conditions'],
    ['a key of another kind', 'ML-DSA', { csr: rsa }, 'wants a key of id-ml-dsa-65'],
    ['a missing address', 'Visitor network', { csr: createClassicalKey('P-384').csr }, 'requestorEmail'],
    [
      'the name of somebody else',
      'Sign-in',
      { csr: createClassicalKey('rsa', { CN: 'Mara' }).csr },
      'Common name',
    ],
    ['a profile that is suspended', 'Suspended', { csr: rsa }, 'SUSPENDED'],
    [
      'a request that its key has not signed',
      'Sign-in',
      {
        csr: `-----BEGIN CERTIFICATE REQUEST-----\n${spoiled.toString('base64')}\n-----END CERTIFICATE REQUEST-----`,
      },
      'signature is wrong',
    ],
  ])('refuses %s', async (_name, profile, request, message) => {
    const body = { profileId: computer.profileId(profile), ...request };
    const { body: answer } = await computer.call('POST', '/cert/enrollment', body);
    expect(answer.message).toContain(message);
  });
});

describe('revocation', () => {
  it('agrees with OpenSSL on what is good, suspended and revoked', async () => {
    const [own, issuer] = openBag(
      (await computer.enroll('Elliptic curve', createClassicalKey('P-256'))).cert,
    );
    // The newest record belongs to the certificate just enrolled, as long as nothing else enrols
    // in this world at the same time.
    const { record } = world.state.certificates.at(-1)!;
    const file = (name: string, content: string | Uint8Array) => {
      writeFileSync(join(folder, name), content);
      return join(folder, name);
    };
    const chain = ['-CAfile', world.caFile];
    const [ownFile, issuerFile] = [file('own.pem', own!), file('issuer.pem', issuer!)];
    // Without waiting in this thread: OpenSSL asks the world, which lives here.
    const run = (args: string[]) =>
      new Promise<string>((resolve) => {
        // Resolves whatever the exit code, since openssl reports a failed verification that way
        // too and the text is what the test looks at. Standard output comes first, and the pattern
        // for a good answer expects the status before the verification line.
        execFile('openssl', args, (_error, stdout, stderr) => resolve(stdout + stderr));
      });
    const askOcsp = () =>
      run(['ocsp', '-issuer', issuerFile, '-cert', ownFile, '-url', `${world.address}/ocsp`, ...chain]);
    const checkList = async () => {
      // Fetched anew for each check, as the world writes the list on request. With -crl_check
      // openssl checks just the leaf against a list, so the root's own list isn't needed.
      const list = await (await fetch(`${world.address}/ca/ecdsa.crl`)).arrayBuffer();
      const crl = file('list.crl', new Uint8Array(list));
      return run(['verify', '-crl_check', '-CRLfile', crl, ...chain, '-untrusted', issuerFile, ownFile]);
    };

    expect(await askOcsp()).toMatch(/: good.*Response verify OK/s);
    expect(await checkList()).toContain(': OK');
    await control(`/cert/${record.id}`, { status: 'SUSPENDED' });
    // A suspension is reported as a revocation whose reason is certificateHold.
    expect(await askOcsp()).toMatch(/: revoked.*Reason: certificateHold/s);
    await control(`/cert/${record.id}`, { status: 'REVOKED' });
    // The s flag lets the dot cross line breaks, so the lookahead covers the rest of the output:
    // the final revocation must show no reason, not even the one left from the suspension.
    expect(await askOcsp()).toMatch(/: revoked(?!.*Reason)/s);
    expect(await checkList()).toContain('certificate revoked');
  });
});
