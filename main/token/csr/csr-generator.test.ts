import { spawnSync } from 'node:child_process';
import * as asn1js from 'asn1js';
import * as pkijs from 'pkijs';
import { beforeAll, expect, it } from 'vitest';
import { KeyTypeStr, UserType } from '../../../common/enums';
import type { KeyPairObjects } from '../../../platform/cryptoki/session';
import { makeToken, PIN } from '../../../testbed/harness/tokens';
import { toDer } from '../../pkcs11/keys/der';
import { ECSignature } from '../../pkcs11/keys/ec-signature';
import type { BaseToken } from '../base-token';
import { KeyGenerator } from '../ops/key-generator';
import type { CertRequestInfo } from './cert-request-info';
import { CSRGenerator } from './csr-generator';

const ALGORITHM = 'ecdsaWithSHA256';

let token: BaseToken;
let keys: KeyPairObjects;
beforeAll(async () => {
  token = await makeToken();
  await token.login(UserType.USER, PIN);
  keys = await KeyGenerator.generate(token.crypto!, KeyTypeStr.ECDSA, '256', false, false);
});

async function makeRequest(certRequestInfo?: CertRequestInfo): Promise<Uint8Array<ArrayBuffer>> {
  const options = certRequestInfo && { certRequestInfo };
  const csr = await CSRGenerator.generate(
    token.crypto!,
    KeyTypeStr.ECDSA,
    keys,
    ALGORITHM,
    '256',
    false,
    options,
  );
  return new Uint8Array(Buffer.from(csr!, 'base64'));
}

function readRequest(input: Uint8Array): string {
  const args = ['req', '-inform', 'DER', '-verify', '-noout', '-text', '-nameopt', 'utf8,sep_comma_plus'];
  const { stdout, stderr } = spawnSync('openssl', args, { input, encoding: 'utf8' });
  return `${stderr}${stdout}`;
}

it('asks for the subject and the extensions in the order of the contents', async () => {
  const keyUsage = Buffer.from(new asn1js.BitString({ valueHex: Uint8Array.of(0xa0) }).toBER()).toString(
    'base64',
  );
  const names = new pkijs.GeneralNames({ names: [new pkijs.GeneralName({ type: 2, value: 'a.example' })] });
  const request = await makeRequest({
    subject: [
      { oid: '2.5.4.6', type: 'PrintableString', value: 'PL' },
      { oid: '2.5.4.11', type: 'UTF8String', value: 'Zażółć' },
      { oid: '2.5.4.11', type: 'BMPString', value: 'Sales' },
      { oid: '2.5.4.3', type: 'PrintableString', value: 'Łukasz' },
    ],
    attributes: [
      { oid: '2.5.29.15', critical: true, value: keyUsage },
      { oid: '2.5.29.17', critical: false, value: Buffer.from(names.toSchema().toBER()).toString('base64') },
    ],
  });
  const text = readRequest(request);
  expect(text).toContain('verify OK');
  expect(text).toContain('Subject: C=PL,OU=Zażółć,OU=Sales,CN=Łukasz\n');
  expect(text.replace(/\s+/g, ' ')).toContain(
    'X509v3 Key Usage: critical Digital Signature, Key Encipherment X509v3 Subject Alternative Name: DNS:a.example',
  );
});

it('gives a request without contents a name of its own', async () => {
  const [first, second] = [await makeRequest(), await makeRequest()].map((der) => {
    const { subject } = pkijs.CertificationRequest.fromBER(der);
    return subject.typesAndValues.map(({ type, value }) => `${type}=${value.valueBlock.value}`);
  });
  expect(first).toEqual([expect.stringMatching(/^2\.5\.4\.3=[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f-]{21}$/)]);
  expect(second).not.toEqual(first);
});

it('keeps an empty list of extensions apart from none', () => {
  const spki = toDer(
    CSRGenerator.generateSPKI(KeyTypeStr.ECDSA, keys.publicKey, ALGORITHM, '256')!.toSchema(),
  );
  const ending = (info?: CertRequestInfo) =>
    Buffer.from(CSRGenerator.generateCertRequest(spki, info).encoded()).toString('hex').slice(-38);
  expect(ending()).toMatch(/a000$/);
  expect(ending({ attributes: [] })).toBe('a011300f06092a864886f70d01090e31023000');
});

it.each<[type: string, tag: number, text?: string]>([
  ['UTF8String', 12],
  ['bmpstring', 30],
  ['UniversalString', 28],
  ['NumericString', 18],
  ['PRINTABLESTRING', 19],
  ['TeletexString', 20],
  ['VideotexString', 21],
  ['IA5String', 22],
  ['GraphicString', 25],
  ['VisibleString', 26],
  ['GeneralString', 27],
  ['CharacterString', 29],
  ['OctetString', 12],
  ['PrintableString', 12, 'José'],
  ['PrintableString', 19, "O'Neil (R+D), 1/2: a-b.c=?"],
  ['PrintableString', 12, 'Smith & Sons'],
  ['NumericString', 12, '4-2'],
  ['TeletexString', 20, 'José'],
  ['TeletexString', 12, 'Łukasz'],
  ['BMPString', 12, '𠮷田'],
])('writes %s with the tag %i', (type, tag, text = '42') => {
  const block = asn1js.fromBER(CSRGenerator.generateValue(type, text).toBER()).result;
  expect([block.idBlock.tagNumber, (block as asn1js.Utf8String).getValue()]).toEqual([tag, text]);
});

it('verifies only the signature of the key, also where r is a short number', async () => {
  const { session } = token.crypto!;
  const request = pkijs.CertificationRequest.fromBER(await makeRequest());
  const verify = ({ publicKey }: KeyPairObjects) =>
    CSRGenerator.verify(request, ALGORITHM, publicKey, token.crypto!);
  let signature: Buffer;
  do signature = session.createSign('ECDSA_SHA256', keys.privateKey).once(request.tbsView);
  while (signature[0] !== 0);
  request.signatureValue = new asn1js.BitString({ valueHex: new Uint8Array(ECSignature.toASN1(signature)) });
  expect(verify(keys)).toBe(true);

  expect(verify(await KeyGenerator.generate(token.crypto!, KeyTypeStr.ECDSA, '256', false, false))).toBe(
    false,
  );
  request.signatureValue = new asn1js.BitString({ valueHex: new Uint8Array(signature) });
  expect(verify(keys)).toBe(false);
});
