/*
 * Builds a password-protected PKCS#12 file from a private key and its certificates. The key is
 * encrypted inside a bag of a plain SafeContents, while the certificates share a second
 * SafeContents that is encrypted as a whole. Both are joined to the authenticated safe, and the
 * MAC comes last because it covers their finished encoding. One engine, told the password encoding
 * before its first use, does the encryption, the random bytes and the MAC.
 */
import * as asn1js from 'asn1js';
import * as pkijs from 'pkijs';
import { tagged } from '../pkcs11/keys/der';
import { decodeCertificate } from './decode-certificate';
import type { CipherParameters } from './pbe-algorithms';
import { PbeCryptoEngine } from './pbe-engine';
import type { PasswordEncoding } from './pbe-functions';
import { CERTIFICATE_BAG, FRIENDLY_NAME, LOCAL_KEY_ID, SHROUDED_KEY_BAG } from './pkcs12-structures';

/**
 * Holds for the key, the certificates and the MAC alike.
 */
const ITERATIONS = 2048;
/** Some readers complain about a salt longer than 20 bytes. */
const MAC_SALT_LENGTH = 20;

/** How key, certificates and MAC are protected. */
const PROFILES = {
  'AES-256-CBC': { pbeSchema: 'PBES2', hash: 'SHA-256' },
  'DES-EDE3-CBC': { pbeSchema: 'PBES1', hash: 'SHA-1' },
} as const;

export type Pkcs12Profile = keyof typeof PROFILES;

export function isPkcs12Profile(name: string): name is Pkcs12Profile {
  // Looks at own properties only, so that an inherited name such as "toString" is no profile.
  return Object.hasOwn(PROFILES, name);
}

/** The DER of a file with one key and its certificates, the key's own certificate first. */
export async function writePkcs12(
  pkcs8: Uint8Array<ArrayBuffer>,
  certificates: Uint8Array<ArrayBuffer>[],
  passwordText: string,
  passwordEncoding: PasswordEncoding,
  profile: Pkcs12Profile,
): Promise<ArrayBuffer> {
  // Decoded only to refuse what no reader could use.
  pkijs.PrivateKeyInfo.fromBER(pkcs8);
  certificates.forEach(decodeCertificate);

  const engine = new PbeCryptoEngine();
  engine.passwordEncoding = passwordEncoding;
  // The copy gives the password a buffer of its own; that of a short Buffer may be a larger shared
  // pool.
  const password = new Uint8Array(Buffer.from(passwordText, passwordEncoding)).buffer;
  const { pbeSchema, hash } = PROFILES[profile];
  // The profile's name doubles as the name of the cipher.
  const encrypt = (content: ArrayBuffer) =>
    engine.encryptEncryptedContentInfo({
      password,
      contentEncryptionAlgorithm: engine.getAlgorithmParameters(profile, 'encrypt')
        .algorithm as CipherParameters,
      hmacHashAlgorithm: hash,
      iterationCount: ITERATIONS,
      pbeSchema,
      contentToEncrypt: content,
      contentType: pkijs.ContentInfo.DATA,
    });

  // Random bytes serve as the identifier, made once so that the key and its certificate carry the
  // same.
  const attributes = pairAttributes(engine.getRandomValues(new Uint8Array(20)));
  // Takes the whole buffer, so `pkcs8` must not be a view of part of a larger one.
  const key = await encrypt(pkcs8.buffer);
  // A shrouded key consists of just the algorithm and the encrypted bytes, so only these two are
  // taken from the result.
  const shroudedKey = sequence(key.contentEncryptionAlgorithm.toSchema(), octets(key.getEncryptedContent()));
  const safe = [data(sequence(bag(SHROUDED_KEY_BAG, shroudedKey, attributes)))];
  if (certificates.length > 0) {
    // Only the first certificate gets the attributes, which is why the key's own has to come
    // first.
    const bags = certificates.map((der, i) =>
      bag(CERTIFICATE_BAG, certBag(der), i === 0 ? attributes : undefined),
    );
    const encryptedContentInfo = await encrypt(sequence(...bags).toBER());
    const content = new pkijs.EncryptedData({ version: 0, encryptedContentInfo }).toSchema();
    safe.push(new pkijs.ContentInfo({ contentType: pkijs.ContentInfo.ENCRYPTED_DATA, content }));
  }

  // Encoded twice from here, for the MAC and for the file. Both encodings must be the same bytes,
  // so nothing may change it in between.
  const authenticatedSafe = sequence(...safe.map((info) => info.toSchema()));
  const macSalt = engine.getRandomValues(new Uint8Array(MAC_SALT_LENGTH)).buffer;
  const mac = await engine.stampDataWithPassword({
    password,
    hashAlgorithm: hash,
    salt: macSalt,
    iterationCount: ITERATIONS,
    contentToStamp: authenticatedSafe.toBER(),
  });
  const digestAlgorithm = new pkijs.AlgorithmIdentifier({
    algorithmId: engine.getOIDByAlgorithm({ name: hash }, true, 'hashAlgorithm'),
    algorithmParams: new asn1js.Null(),
  });
  const macData = new pkijs.MacData({
    mac: new pkijs.DigestInfo({ digestAlgorithm, digest: octets(mac) }),
    macSalt: octets(macSalt),
    iterations: ITERATIONS,
  });
  return new pkijs.PFX({ version: 3, authSafe: data(authenticatedSafe), macData }).toSchema().toBER();
}

function data(content: asn1js.BaseBlock): pkijs.ContentInfo {
  // PKCS#12 carries plain data as an octet string around the encoded content.
  return new pkijs.ContentInfo({ contentType: pkijs.ContentInfo.DATA, content: octets(content.toBER()) });
}

function bag(type: string, value: asn1js.BaseBlock, attributes?: asn1js.BaseBlock): asn1js.Sequence {
  // Without attributes the element is left out altogether, not written as an empty set.
  return sequence(identifier(type), tagged(0, value), ...(attributes ? [attributes] : []));
}

function certBag(der: Uint8Array<ArrayBuffer>): asn1js.Sequence {
  return sequence(identifier(pkijs.id_CertBag_X509Certificate), tagged(0, octets(der)));
}

/** Ties the key to its certificate. */
function pairAttributes(localKeyId: Uint8Array<ArrayBuffer>): asn1js.Set {
  const attribute = (type: string, value: asn1js.BaseBlock) =>
    sequence(identifier(type), new asn1js.Set({ value: [value] }));
  // A friendly name has to be a BMPString; the tools show it as the name of the entry.
  const name = new asn1js.BmpString({ value: 'PKCS#12 Certificate' });
  return new asn1js.Set({
    value: [attribute(LOCAL_KEY_ID, octets(localKeyId)), attribute(FRIENDLY_NAME, name)],
  });
}

function sequence(...value: asn1js.BaseBlock[]): asn1js.Sequence {
  return new asn1js.Sequence({ value });
}

function identifier(value: string): asn1js.ObjectIdentifier {
  return new asn1js.ObjectIdentifier({ value });
}

function octets(valueHex: ArrayBuffer | Uint8Array<ArrayBuffer>): asn1js.OctetString {
  return new asn1js.OctetString({ valueHex });
}
