/*
 * Runs a small HTTP server as the certificate authority and checks, for one key type after
 * another, that the OCSP and CRL managers tell a good certificate from a revoked one. Each case
 * issues leaf certificates that carry the server's own addresses, then replaces the shared `site`
 * table with its answers. The managers thus go through their real downloads and signature checks.
 * As `site` is shared and replaced, the cases have to run one after the other.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import * as pkijs from 'pkijs';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { OpensslAuthority } from '../../../testbed/harness/openssl-authority';
import { makePostQuantum } from '../../../testbed/harness/post-quantum-authority';
import { Certificate } from '../../pki/certificate';
import { isIssuedBy } from './authorities';
import { CRLManager } from './crl-manager';
import { OCSPManager } from './ocsp-manager';

/** What the authority of the test in work sends, by path. */
let site: Record<string, (body: Buffer) => Buffer>;

const server = createServer(async (request, response) => {
  const chunks: Buffer[] = [];
  for await (const chunk of request) chunks.push(chunk);
  // The first path segment picks the answer: "/list/Ed448" splits into "", "list" and "Ed448", so
  // index 1 gives "list".
  response.end(site[request.url!.split('/')[1]!]!(Buffer.concat(chunks)));
});
// Port 0 lets the system choose a free port, so the address can be read only once the server
// listens.
beforeAll(() => new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve)));
afterAll(() => void server.close());

const curve = (name: string) => ['ec', '-pkeyopt', `ec_paramgen_curve:${name}`];

it.each([
  { name: 'brainpoolP384r1', key: curve('brainpoolP384r1') },
  { name: 'secp256k1', key: curve('secp256k1') },
  { name: 'Ed25519', key: ['ed25519'] },
  { name: 'Ed448', key: ['ed448'] },
  { name: 'ML-DSA', key: undefined },
])('finds the status of a certificate whose authority has a key of $name', async ({ name, key }) => {
  const at = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  // The name in the list's address gives each case its own entry in the CRL manager's cache, which
  // goes by address and outlives a case.
  const leaf = [
    `authorityInfoAccess = OCSP;URI:${at}/ocsp, caIssuers;URI:${at}/ca`,
    `crlDistributionPoints = URI:${at}/list/${name}`,
  ];
  const authority = new OpensslAuthority('Issuer', { leaf }, undefined, key);
  const names = ['good', 'revoked'];
  for (const each of names) authority.issue(each, 'leaf');
  authority.issue('responder', 'responder');
  authority.revoke('revoked');
  const list = authority.revocationList();
  const signList = key ? (der: Buffer) => der : makePostQuantum(authority, [...names, 'responder']);
  site = {
    ca: () => authority.certificate,
    ocsp: (request) => authority.answer(request, 'responder'),
    list: () => signList(list),
  };
  const [good, revoked] = names.map((each) =>
    Certificate.parse(1, '', '', '', '', '', '', '', authority.read(each)),
  );
  const ask = async (certificate: Certificate) => [
    (await OCSPManager.getInstance().checkOCSP(certificate)).result,
    (await CRLManager.getInstance().checkCRL(certificate)).result,
  ];
  expect([await ask(good!), await ask(revoked!)]).toEqual([
    ['good', 'good'],
    ['revoked', 'revoked'],
  ]);

  const spoiled = authority.read('good');
  // The signature stands last in a certificate, so flipping the lowest bit of the last byte (0x41
  // becomes 0x40) spoils it and leaves the names intact. A check that compared names alone would
  // still accept this one.
  spoiled.writeUInt8(spoiled.at(-1)! ^ 1, spoiled.length - 1);
  const [issuer, stranger] = [authority.certificate, spoiled].map((der) =>
    pkijs.Certificate.fromBER(new Uint8Array(der)),
  );
  expect(isIssuedBy(stranger!, issuer!)).toBe(false);
});
