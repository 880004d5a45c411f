/*
 * Reads a PKCS#12 file and yields its certificates and private keys one at a time. The outer
 * structure is decoded without the password; then the MAC is checked over the raw contents, and
 * after that each SafeContents is opened, split into bags and decoded bag by bag. One engine, told
 * the password encoding once, serves the MAC and all decryption. Structures that don't fit are
 * reported as AsnError, apart from WrongPasswordError for a MAC that doesn't hold.
 */
import * as asn1js from 'asn1js';
import * as pkijs from 'pkijs';
import { Logger } from '../core/logger';
import { startSlices } from '../core/slices';
import { decodeCertificate } from './decode-certificate';
import { derElements } from './der-elements';
import { PbeCryptoEngine } from './pbe-engine';
import type { PasswordEncoding } from './pbe-functions';
import { CERTIFICATE_BAG, KEY_BAG, SHROUDED_KEY_BAG } from './pkcs12-structures';
import { MOST_CERTIFICATES } from './read-certificates';

const logger = Logger.getLogger('PKCS12');

/** Certificates don't count: each is decoded by itself. */
const LIMITS = { maxNodes: 10_000, maxContentLength: 64 * 1024 * 1024, parseEmbedded: false };

type Pkcs12Item = { certificate: pkijs.Certificate } | { pkcs8: Uint8Array };

/** The password doesn't fit the file's MAC. */
export class WrongPasswordError extends Error {}

/**
 * Needs no password, so a caller can tell a malformed file from a wrong password before it calls
 * readPkcs12 with the result.
 */
export function decodePkcs12(file: Uint8Array<ArrayBuffer>): pkijs.PFX {
  return read(pkijs.PFX, decode(file));
}

/** The certificates and protected keys of a file in their order. Nothing is decrypted before the MAC holds. */
export async function* readPkcs12(
  pfx: pkijs.PFX,
  passwordText: string,
  encoding: PasswordEncoding,
): AsyncGenerator<Pkcs12Item> {
  const pause = startSlices();
  const engine = new PbeCryptoEngine();
  // Has to be set before the MAC check, since the engine is handed only the bytes of the password.
  engine.passwordEncoding = encoding;
  // A short Buffer can be a view of a larger shared pool, so the copy makes sure that `buffer`
  // holds the password and nothing else.
  const password = new Uint8Array(Buffer.from(passwordText, encoding)).buffer;
  const contents = dataOf(pfx.authSafe);
  // Without a MAC a wrong password shows only later, when something is decrypted.
  if (pfx.macData && !(await isMacValid(engine, pfx.macData, contents, password)))
    throw new WrongPasswordError();
  await pause();
  const { safeContents } = read(pkijs.AuthenticatedSafe, decode(contents));
  for (const content of safeContents) {
    const bags = await open(engine, content, password);
    await pause();
    for (const bag of splitBags(bags)) {
      await pause();
      const { type, value } = readBag(bag);
      // Other types, such as the bag of a secret key, match no case and are passed over.
      switch (type) {
        case KEY_BAG:
          logger.warn('parse():Unsupported keyBag');
          break;
        case SHROUDED_KEY_BAG:
          yield { pkcs8: await decryptKey(engine, value, password) };
          break;
        case CERTIFICATE_BAG:
          yield { certificate: readCertificate(value) };
          break;
      }
    }
  }
}

function isMacValid(
  engine: PbeCryptoEngine,
  { mac, macSalt, iterations = 1 }: pkijs.MacData,
  contents: ArrayBuffer,
  password: ArrayBuffer,
): Promise<boolean> {
  // `true` makes an unknown identifier throw, so that a strange algorithm isn't mistaken for a
  // wrong password.
  const digest = engine.getAlgorithmByOID(mac.digestAlgorithm.algorithmId, true, 'digestAlgorithm');
  return engine.verifyDataStampedWithPassword({
    password,
    hashAlgorithm: (digest as Algorithm).name,
    salt: macSalt.getValue(),
    iterationCount: iterations,
    contentToVerify: contents,
    signatureToVerify: mac.digest.getValue(),
  });
}

/** The DER of a SafeContents. */
async function open(
  engine: PbeCryptoEngine,
  content: pkijs.ContentInfo,
  password: ArrayBuffer,
): Promise<ArrayBuffer> {
  // Everything that isn't encrypted has to be plain data; dataOf refuses the rest and names its
  // type.
  if (content.contentType !== pkijs.ContentInfo.ENCRYPTED_DATA) return dataOf(content);
  const { encryptedContentInfo } = read(pkijs.EncryptedData, content.content);
  return engine.decryptEncryptedContentInfo({ password, encryptedContentInfo });
}

function dataOf({ contentType, content }: pkijs.ContentInfo): ArrayBuffer {
  if (contentType === pkijs.ContentInfo.DATA && content instanceof asn1js.OctetString)
    return content.getValue();
  throw new Error(`Unsupported content type: ${contentType}`);
}

function splitBags(safeContents: ArrayBuffer): Uint8Array<ArrayBuffer>[] {
  const [list] = derElements(new Uint8Array(safeContents));
  if (!list) throw new pkijs.AsnError('Invalid SafeContents');
  // Each bag is kept as its own DER, so it is decoded only when its turn comes.
  return Array.from(derElements(list.content, MOST_CERTIFICATES), ({ der }) => der);
}

/** By hand: the toolkit refuses a whole SafeContents for one bag of a type that it doesn't know. */
function readBag(bag: Uint8Array<ArrayBuffer>): { type: string; value: asn1js.BaseBlock } {
  // The children are the type, the value inside a tag, and perhaps attributes, which are left
  // unread. A missing value makes `children` throw.
  const [type, tagged] = children(decode(bag));
  const [value] = children(tagged);
  if (!(type instanceof asn1js.ObjectIdentifier && value)) throw new pkijs.AsnError('Invalid SafeBag');
  return { type: type.getValue(), value };
}

async function decryptKey(
  engine: PbeCryptoEngine,
  value: asn1js.BaseBlock,
  password: ArrayBuffer,
): Promise<Uint8Array> {
  const { encryptionAlgorithm, encryptedData } = read(pkijs.PKCS8ShroudedKeyBag, value);
  // The shrouded key is dressed up as encrypted content so that the engine method for certificates
  // can decrypt it too. `disableSplit` keeps the bytes in one octet string.
  const encryptedContentInfo = new pkijs.EncryptedContentInfo({
    contentEncryptionAlgorithm: encryptionAlgorithm,
    encryptedContent: encryptedData,
    disableSplit: true,
  });
  const key = await engine.decryptEncryptedContentInfo({ password, encryptedContentInfo });
  // In a file without a MAC, a wrong password can pass the padding by chance; the garbage then
  // fails here.
  const info = read(pkijs.PrivateKeyInfo, decode(key));
  return new Uint8Array(info.toSchema().toBER());
}

function readCertificate(certBag: asn1js.BaseBlock): pkijs.Certificate {
  // The second child is the tag around the octet string that holds the certificate's DER.
  const [value] = children(children(certBag)[1]);
  if (!(value instanceof asn1js.OctetString)) throw new pkijs.AsnError('Invalid CertBag');
  return decodeCertificate(value.getValue());
}

/**
 * Takes undefined as well, so that nested calls needn't check whether a child was there.
 */
function children(block: asn1js.BaseBlock | undefined): asn1js.BaseBlock[] {
  if (block instanceof asn1js.Constructed) return block.valueBlock.value as asn1js.BaseBlock[];
  throw new pkijs.AsnError('Invalid structure');
}

function decode(der: ArrayBuffer | Uint8Array<ArrayBuffer>): asn1js.BaseBlock {
  const { offset, result } = asn1js.fromBER(der, LIMITS);
  // fromBER reports a failure by this offset instead of throwing.
  if (offset === -1) throw new pkijs.AsnError('Invalid ASN.1');
  return result;
}

function read<T>(
  structure: new (parameters: { schema: asn1js.BaseBlock }) => T,
  schema: asn1js.BaseBlock,
): T {
  // Whatever the constructor throws becomes one kind of error that names the structure.
  try {
    return new structure({ schema });
  } catch {
    throw new pkijs.AsnError(`Invalid ${structure.name}`);
  }
}
