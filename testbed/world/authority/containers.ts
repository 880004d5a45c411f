/*
 * Packs an issued certificate for delivery in one of three forms: PEM, a PKCS#7 bag with the
 * chain, or a PKCS#12 container that also holds the private key. The settings in the state choose
 * between the first two. The third is built from the inside out, because the inner layers must be
 * encrypted before the outer one can be authenticated.
 */
import { randomBytes } from 'node:crypto';
import * as asn1js from 'asn1js';
import * as pkijs from 'pkijs';
import { engine } from '../certificates';
import type { AuthorityId } from '../state';
import type { World } from '../world';
import { toDer } from './authorities';

/** A certificate and the authority that has issued it. */
export interface Issued {
  id: AuthorityId;
  certificate: pkijs.Certificate;
}

/** The certificate alone, or with its chain, as the settings say. */
export async function packCertificates(
  { authorities, state }: World,
  { id, certificate }: Issued,
): Promise<{ certType: 'X509' | 'PKCS7'; cert: string }> {
  const { certType } = state.settings;
  if (certType === 'X509') return { certType, cert: toPem('CERTIFICATE', toDer(certificate)) };
  // Carries certificates without signing anything: no signer is given. The order is the
  // certificate, its issuer, then the root.
  const signedData = new pkijs.SignedData({
    version: 1,
    encapContentInfo: new pkijs.EncapsulatedContentInfo({ eContentType: pkijs.ContentInfo.DATA }),
    certificates: [certificate, ...(await authorities.chain(id))],
  });
  const content = signedData.toSchema(true);
  const bag = new pkijs.ContentInfo({ contentType: pkijs.ContentInfo.SIGNED_DATA, content });
  return { certType, cert: toPem('PKCS7', Buffer.from(bag.toSchema().toBER())) };
}

export function toPem(label: string, der: Buffer): string {
  // For example, 100 bytes make 136 characters, in lines of 64, 64 and 8. The match would be null
  // for an empty buffer, so der must hold something.
  const lines = der.toString('base64').match(/.{1,64}/g)!;
  return [`-----BEGIN ${label}-----`, ...lines, `-----END ${label}-----`, ''].join('\r\n');
}

/** The certificate with its chain and its key, under a new password. */
export async function packWithKey(
  { authorities }: World,
  { id, certificate }: Issued,
  pkcs8: Buffer<ArrayBuffer>,
): Promise<{ certType: 'PKCS12'; cert: string; p12Password: string }> {
  const p12Password = randomBytes(16).toString('base64url');
  const password = new TextEncoder().encode(p12Password).buffer;
  const protection = {
    password,
    // The toolkit draws an initialisation vector of its own.
    contentEncryptionAlgorithm: { name: 'AES-CBC', length: 256, iv: new Uint8Array(16) } as const,
    hmacHashAlgorithm: 'SHA-256',
    iterationCount: 2048,
  };
  const pair = () => [
    new pkijs.Attribute({
      // Ties the key to its certificate.
      type: '1.2.840.113549.1.9.21',
      values: [new asn1js.OctetString({ valueHex: new Uint8Array([1]) })],
    }),
  ];
  const key = new pkijs.PKCS8ShroudedKeyBag({ parsedValue: pkijs.PrivateKeyInfo.fromBER(pkcs8) });
  await key.makeInternalValues(protection, engine);
  const keyBag = new pkijs.SafeBag({
    bagId: '1.2.840.113549.1.12.10.1.2',
    bagValue: key,
    bagAttributes: pair(),
  });
  // The first entry, the certificate itself, gets the same attribute value as the key bag; its
  // issuer and the root get none, as their keys aren't in here.
  const certificates = [certificate, ...(await authorities.chain(id))].map(
    (each, i) =>
      new pkijs.SafeBag({
        bagId: '1.2.840.113549.1.12.10.1.3',
        bagValue: new pkijs.CertBag({ parsedValue: each }),
        ...(i === 0 && { bagAttributes: pair() }),
      }),
  );
  // The key bag is already encrypted by itself, so its safe has mode 0, no further encryption,
  // while the safe with the certificates has mode 1, encryption with the password. The parameters
  // for makeInternalValues match these by position: {} for the first, protection for the second.
  const authenticatedSafe = new pkijs.AuthenticatedSafe({
    parsedValue: {
      safeContents: [
        { privacyMode: 0, value: new pkijs.SafeContents({ safeBags: [keyBag] }) },
        { privacyMode: 1, value: new pkijs.SafeContents({ safeBags: certificates }) },
      ],
    },
  });
  await authenticatedSafe.makeInternalValues({ safeContents: [{}, protection] }, engine);
  const container = new pkijs.PFX({ parsedValue: { integrityMode: 0, authenticatedSafe } });
  await container.makeInternalValues(
    { password, iterations: 2048, pbkdf2HashAlgorithm: 'SHA-256', hmacHashAlgorithm: 'SHA-256' },
    engine,
  );
  return {
    certType: 'PKCS12',
    cert: Buffer.from(container.toSchema().toBER()).toString('base64'),
    p12Password,
  };
}
