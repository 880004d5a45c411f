/*
 * Makes keys with certificate requests for tests. Classical keys come from Node and their requests
 * from the openssl command, which must be installed; for post-quantum keys the request is put
 * together here, piece by piece. Either way the private key stays within the sign function of the
 * result, which makes proofs with the key of the request.
 */
import { execFileSync } from 'node:child_process';
import { constants, generateKeyPairSync, sign } from 'node:crypto';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import * as asn1js from 'asn1js';
import * as pkijs from 'pkijs';
import { findPostQuantumSigner } from './authority/signatures';
import { toName } from './certificates';

/** A key that makes certificate requests and signs proofs, as one on a token does. */
export interface TestKey {
  /** PEM text of a PKCS#10 request. */
  csr: string;
  sign(data: Uint8Array<ArrayBuffer>): Uint8Array;
  /** PEM text; none for post-quantum keys. */
  pem?: string;
}

const SUBJECT = { CN: 'Tomas Okafor', emailAddress: 'tomas@example.com', O: 'Example', OU: 'Visitors' };

/** OpenSSL makes the request, so that another hand than the service's has written it. */
export function createClassicalKey(
  kind: 'rsa' | 'rsa-pss' | 'P-256' | 'P-384',
  changes: Partial<typeof SUBJECT> = {},
): TestKey {
  // "rsa-pss" gets an ordinary RSA key too: only the padding of its signatures differs.
  const { privateKey } = kind.startsWith('rsa')
    ? generateKeyPairSync('rsa', { modulusLength: 2048 })
    : generateKeyPairSync('ec', { namedCurve: kind });
  const pem = privateKey.export({ type: 'pkcs8', format: 'pem' }).toString();
  const file = join(mkdtempSync(join(tmpdir(), 'key-')), 'key.pem');
  writeFileSync(file, pem);
  // A changed value keeps its member's place, so { O: 'Other' } still gives CN, emailAddress, O
  // and OU in this order.
  const subject = Object.entries({ ...SUBJECT, ...changes }).map(([name, value]) => `/${name}=${value}`);
  // Padding and salt length are the same as in sign below, so request and proofs are signed alike.
  const padding =
    kind === 'rsa-pss' ? ['-sigopt', 'rsa_padding_mode:pss', '-sigopt', 'rsa_pss_saltlen:32'] : [];
  const extension = ['-addext', 'subjectAltName=email:tomas@example.com'];
  const args = ['req', '-new', '-key', file, '-subj', subject.join(''), ...padding, ...extension];
  return {
    pem,
    csr: execFileSync('openssl', args).toString(),
    // SHA-256 serves all kinds, P-384 included. For EC keys Node returns the signature in DER
    // form.
    sign: (data) =>
      sign('sha256', data, {
        key: privateKey,
        ...(kind === 'rsa-pss' && { padding: constants.RSA_PKCS1_PSS_PADDING, saltLength: 32 }),
      }),
  };
}

export function createPostQuantumKey(oid: string): TestKey {
  // The OID must be one that has a signer, or the next line throws.
  const signer = findPostQuantumSigner(oid)!;
  const { publicKey, secretKey } = signer.keygen();
  const algorithm = new pkijs.AlgorithmIdentifier({ algorithmId: oid });
  // The part of a PKCS#10 request that gets signed: version, subject, public key and attributes.
  // The attributes are empty, but the format demands their element all the same.
  const info = new asn1js.Sequence({
    value: [
      new asn1js.Integer({ value: 0 }),
      toName([['CN', SUBJECT.CN]]).toSchema(),
      new pkijs.PublicKeyInfo({
        algorithm,
        subjectPublicKey: new asn1js.BitString({ valueHex: publicKey }),
      }).toSchema(),
      new asn1js.Constructed({ idBlock: { tagClass: 3, tagNumber: 0 } }),
    ],
  });
  // The signature covers the DER bytes of info alone, so info must not change before it goes into
  // the request.
  const signature = signer.sign(new Uint8Array(info.toBER()), secretKey);
  const request = new asn1js.Sequence({
    value: [info, algorithm.toSchema(), new asn1js.BitString({ valueHex: signature })],
  });
  // PEM lines hold 64 characters, the last one the rest: 150 characters make lines of 64, 64 and
  // 22.
  const lines = Buffer.from(request.toBER())
    .toString('base64')
    .match(/.{1,64}/g)!;
  const label = 'CERTIFICATE REQUEST';
  return {
    csr: [`-----BEGIN ${label}-----`, ...lines, `-----END ${label}-----`].join('\r\n'),
    sign: (data) => signer.sign(data, secretKey),
  };
}
