/*
 * Checks the bundling of certificates and the search for their issuers. The bundles are made from
 * freshly issued certificates and read back by the openssl command, which must therefore be
 * installed where the tests run. The issuer tests need no real certificates: they use records
 * whose names, key identifiers and status are set by hand, and compare the chain found with the
 * expected one.
 */
import { execFileSync } from 'node:child_process';
import { describe, expect, it } from 'vitest';
import { CertStatus } from '../../../../common/enums';
import { exampleCertificates } from '../../../../testbed/harness/example-state';
import { type Identity, issue } from '../../../../testbed/world/certificates';
import { CertDto } from '../../../foundation/records/cert-dto';
import { findIssuers } from './issuers';
import { PKCS7 } from './pkcs7';

const derOf = ({ certificate }: Identity) => Buffer.from(certificate.toSchema().toBER());

describe('a bundle of certificates', () => {
  it('is read by openssl, with each certificate unchanged and in order', async () => {
    const root = await issue({ subject: [['CN', 'Root']], isCA: true });
    const leaf = await issue({ subject: [['CN', 'Zoë']], issuer: root });
    const [first, second] = [root, leaf].map((identity) => derOf(identity).toString('base64')) as [
      string,
      string,
    ];
    // One certificate goes in with armour lines and the other as bare base64, since generate takes
    // both.
    const armoured = `-----BEGIN CERTIFICATE-----\r\n${first}\r\n-----END CERTIFICATE-----\r\n`;
    const input = Buffer.from(PKCS7.generate([armoured, second]), 'base64');
    const pem = execFileSync('openssl', ['pkcs7', '-inform', 'DER', '-print_certs'], { input }).toString();
    // Base64 has no hyphen, so each match runs up to the line that ends the certificate. The line
    // breaks it picks up are removed before the comparison.
    const bodies = [...pem.matchAll(/BEGIN CERTIFICATE-----([^-]+)/g)].map(([, body]) => body!);
    expect(bodies.map((body) => body.replace(/\s/g, ''))).toEqual([first, second]);
  });

  // The second case is caught by the length check: parsing stops where the certificate ends, one
  // byte short of the input's length.
  it.each([
    { name: 'text that is no certificate', damage: () => Buffer.from('3003020101', 'hex') },
    { name: 'a byte behind the certificate', damage: (der: Buffer) => Buffer.concat([der, Buffer.of(0)]) },
  ])('is not made of $name', async ({ damage }) => {
    const der = derOf(await issue({ subject: [['CN', 'Root']] }));
    expect(() => PKCS7.generate([damage(der).toString('base64')])).toThrow();
  });
});

describe('the issuers of a certificate', () => {
  const name = (cn: string) => JSON.stringify([['CN', [cn]]]);
  // The pem isn't a real one. findIssuers uses it to tell whether a certificate is already in the
  // chain, so it has to differ between the records of a test.
  const cert = (subject: string, issuer: string, isCA = true) =>
    new CertDto({
      ...exampleCertificates[0]!,
      isCA,
      subject: name(subject),
      issuer: name(issuer),
      pem: `${subject} by ${issuer}`,
    });
  const root = cert('Root', 'Root');
  const office = cert('Office', 'Root');
  const alice = cert('Alice', 'Office');
  const [east, west] = [cert('East', 'West'), cert('West', 'East')];

  it('include a renewed authority, not the former one of the same name', () => {
    // Changes the record it is given and returns it. The key and status go into the pem as well,
    // or the expired and the renewed Office would look like one certificate. The "0402" stands for
    // the tag and length that findSigner cuts off before comparing keys.
    const withKeys = (record: CertDto, own: string, issuer: string, status = CertStatus.VALID) =>
      Object.assign(record, {
        pem: `${record.pem} with ${own} ${status}`,
        status,
        extensions: [
          { name: 'AuthorityKeyIdentifier', keyIdentifier: issuer },
          { name: 'SubjectKeyIdentifier', hexValue: `0402${own}` },
        ],
      });
    const user = withKeys(cert('Alice', 'Office', false), 'a1a1', '0ff2');
    const former = withKeys(cert('Office', 'Root'), '0ff1', 'cafe');
    const expired = withKeys(cert('Office', 'Root'), '0ff2', 'cafe', CertStatus.EXPIRED);
    const renewed = withKeys(cert('Office', 'Root'), '0ff2', 'cafe');
    // The former Office drops out because its key is 0ff1 and not 0ff2. Of the two that match, the
    // valid one wins although the expired one comes first.
    expect(findIssuers(user, [former, expired, renewed, root])).toEqual([renewed, root]);
    // Status is a preference and not a condition: with no valid match, the expired authority is
    // still taken.
    expect(findIssuers(user, [former, expired, root])).toEqual([expired, root]);
    // Some authorities don't name their keys.
    user.extensions = [];
    // With no key to compare, each authority of the right name is a candidate, and again the valid
    // one is preferred.
    expect(findIssuers(user, [expired, renewed, root])).toEqual([renewed, root]);
  });

  // In the first case, the Office that is no authority is passed over, and of the two that are,
  // the earlier in the list is taken. For Eve, the search goes to East and West, then meets East
  // again and stops.
  it.each([
    {
      title: 'run up to the root',
      start: alice,
      certs: [cert('Office', 'X', false), alice, root, office, cert('Office', 'X')],
      chain: [office, root],
    },
    { title: 'end where one is missing', start: alice, certs: [alice, office], chain: [office] },
    { title: 'are none for a root', start: root, certs: [root, office], chain: [] },
    {
      title: 'end where two name each other',
      start: cert('Eve', 'East'),
      certs: [east, west],
      chain: [east, west],
    },
    { title: 'never include the certificate itself', start: east, certs: [east, west], chain: [west] },
  ])('$title', ({ start, certs, chain }) => {
    expect(findIssuers(start, certs)).toEqual(chain);
  });
});
