/*
 * Turns the base64 of a CMS EnvelopedData into plain strings and algorithm names. The message is
 * opened under a limit on its elements, its type and recipient set are checked, and then small
 * converters translate the recipients and the content algorithm. A converter throws on what it
 * doesn't support, so a single unsupported recipient fails the whole message and no partial result
 * comes back. The converters share nothing but constant tables, and the bytes they hand on have
 * gone through Misc.arrayBufferToString().
 */
import * as asn1js from 'asn1js';
import * as pkijs from 'pkijs';
import { AsymmetricKeyAlgorithms, DigestAlgorithms } from '../../common/algorithm-oids';
import { Logger } from '../core/logger';
import { Misc } from '../core/misc';
import { Certificate } from './certificate';
import { openMessage } from './cms-structures';

/** Lays out a CMS EnvelopedData for a token that decrypts the content key. Nothing is decrypted here. */

const logger = Logger.getLogger('CMS');

/**
 * SHA1 has no entry in OAEP_HASHES: it can only come from the defaults in toOaepHashes().
 */
type OaepHash = 'SHA1' | 'SHA256' | 'SHA384' | 'SHA512';

interface KeyEncryption {
  type: 'RSAES-PKCS1-v1_5' | 'RSAES-OAEP';
  /**
   * Empty for RSAES-PKCS1-v1_5. For RSAES-OAEP both are set, also when the message names neither.
   */
  params: { oaepHashAlgo?: OaepHash; mgfHashAlgo?: OaepHash };
}

/** Named by `issuer` and `serial` together or by `ski`, all in the form of the certificate record. */
export interface Recipient {
  issuer?: string;
  serial?: string;
  ski?: string;
  keyEncAlgo: KeyEncryption;
  encryptedKey: string;
}

export interface ParsedEnvelopedData {
  recipients: Recipient[];
  contentEncAlgo: { type: string; params: { iv: string } };
  encryptedContent: string;
}

const ID_MGF1 = '1.2.840.113549.1.1.8';

/** SHA-1 is the default, which DER leaves out: an encoder that writes it isn't one to rely on. */
const OAEP_HASHES: ReadonlyMap<string, OaepHash> = new Map([
  [DigestAlgorithms.SHA256.oid, 'SHA256'],
  [DigestAlgorithms.SHA384.oid, 'SHA384'],
  [DigestAlgorithms.SHA512.oid, 'SHA512'],
]);
/**
 * A new entry has to be a cipher whose parameters are a bare OCTET STRING with the IV, since
 * toContentCipher() reads nothing else.
 */
const CONTENT_CIPHERS: ReadonlyMap<string, string> = new Map([
  ['2.16.840.1.101.3.4.1.2', 'aes-128-cbc'],
  ['2.16.840.1.101.3.4.1.22', 'aes-192-cbc'],
  ['2.16.840.1.101.3.4.1.42', 'aes-256-cbc'],
]);

/** Content written as a stream comes in pieces of some kilobytes. */
const MOST_PIECES = 50_000;

export function parseEnvelopedData(datab64: string): ParsedEnvelopedData {
  // The pieces count as elements. With pieces of 4 KB, the default limit of 10,000 would already
  // end at about 40 MB of content.
  const { contentInfo } = openMessage(Misc.base64ToUint8Array(datab64), MOST_PIECES);
  if (contentInfo.contentType !== pkijs.ContentInfo.ENVELOPED_DATA) {
    throw new Error('CMS is not an envelopedData');
  }
  assertRecipients(contentInfo.content);
  const { recipientInfos, encryptedContentInfo } = new pkijs.EnvelopedData({ schema: contentInfo.content });
  const recipients = recipientInfos.map(toRecipient);
  const contentEncAlgo = toContentCipher(encryptedContentInfo.contentEncryptionAlgorithm);
  // Its pieces belong together.
  const content = encryptedContentInfo.getEncryptedContent();
  logger.debug(`parseEnvelopedData(): ${content.byteLength} bytes of encrypted content`);
  const result = { recipients, contentEncAlgo, encryptedContent: Misc.arrayBufferToString(content) };
  // The guard spares turning the whole content into JSON when nobody logs at this level.
  if (logger.isSillyEnabled()) logger.silly(`parseEnvelopedData(): ${JSON.stringify(result)}`);
  return result;
}

/** The toolkit stumbles over an empty set. */
function assertRecipients(envelopedData: unknown): void {
  // Anything but a SEQUENCE is left to the toolkit, which reports the mismatch itself.
  if (!(envelopedData instanceof asn1js.Sequence)) return;
  const recipients = envelopedData.valueBlock.value.find((field) => field instanceof asn1js.Set);
  if (!recipients?.valueBlock.value.length) throw new Error('No RecipientInfos found in the envelopedData');
}

function toRecipient({ value }: pkijs.RecipientInfo, index: number): Recipient {
  // Only key transport is read, where the content key is encrypted for the public key of a
  // recipient. The index in the error counts from 0.
  if (!(value instanceof pkijs.KeyTransRecipientInfo)) {
    throw new Error(`Invalid CMS: RecipientInfo[${index}] is missing or unsupported`);
  }
  return {
    ...toIdentifier(value),
    keyEncAlgo: toKeyEncryption(value.keyEncryptionAlgorithm),
    encryptedKey: Misc.arrayBufferToString(value.encryptedKey.getValue()),
  };
}

/**
 * Version and form must agree: 0 goes with issuer and serial, 2 with a key identifier. A version 0
 * with a key identifier therefore ends in the error below too.
 */
function toIdentifier({
  version,
  rid,
}: pkijs.KeyTransRecipientInfo): Pick<Recipient, 'issuer' | 'serial' | 'ski'> {
  const identifier: unknown = rid instanceof pkijs.RecipientIdentifier ? rid.value : rid;
  if (version === 0 && identifier instanceof pkijs.IssuerAndSerialNumber) {
    const { issuer, serialNumber } = identifier;
    return { issuer: Certificate.parseRDN(issuer), serial: Certificate.parseSerial(serialNumber) };
  }
  if (version === 2 && identifier instanceof asn1js.OctetString) {
    return { ski: Misc.arrayBufferToString(identifier.getValue()) };
  }
  throw new Error(`Unsupported RecipientInfo version: ${version}`);
}

function toKeyEncryption({ algorithmId, algorithmParams }: pkijs.AlgorithmIdentifier): KeyEncryption {
  switch (algorithmId) {
    case AsymmetricKeyAlgorithms.RSA.oid:
      return { type: 'RSAES-PKCS1-v1_5', params: {} };
    case AsymmetricKeyAlgorithms.RSAOAEP.oid:
      return { type: 'RSAES-OAEP', params: toOaepHashes(algorithmParams) };
    default:
      throw new Error(`Unsupported key encryption algorithm: ${algorithmId}`);
  }
}

/**
 * The two hashes are independent. An empty SEQUENCE gives SHA1 for both; one with only [0] naming
 * SHA-256 gives SHA256 for OAEP and still SHA1 for MGF1.
 */
function toOaepHashes(parameters: unknown): KeyEncryption['params'] {
  if (!(parameters instanceof asn1js.Sequence)) throw new Error('Invalid CMS: OAEP parameters not found');
  const hashes: KeyEncryption['params'] = { oaepHashAlgo: 'SHA1', mgfHashAlgo: 'SHA1' };
  for (const element of parameters.valueBlock.value) {
    const { tagClass, tagNumber } = element.idBlock;
    // Class 3 is context-specific, the class of the tagged OAEP fields.
    if (tagClass !== 3) continue;
    switch (tagNumber) {
      case 0:
        hashes.oaepHashAlgo = toHash(innerAlgorithm(element), 'OAEP');
        break;
      case 1: {
        const mask = innerAlgorithm(element);
        if (mask.algorithmId !== ID_MGF1) throw new Error(`Unsupported MGF algorithm: ${mask.algorithmId}`);
        // The parameter of MGF1 is itself an AlgorithmIdentifier, the one of its hash, hence the
        // second decoding.
        hashes.mgfHashAlgo = toHash(new pkijs.AlgorithmIdentifier({ schema: mask.algorithmParams }), 'MGF1');
        break;
      }
      case 2:
        break;
      default:
        throw new Error(`Unsupported OAEP parameter tag: ${tagNumber}`);
    }
  }
  return hashes;
}

/**
 * The tags are explicit, so the algorithm is the first child of the element and not the element
 * itself.
 */
function innerAlgorithm(element: asn1js.BaseBlock): pkijs.AlgorithmIdentifier {
  const schema = element instanceof asn1js.Constructed ? element.valueBlock.value[0] : undefined;
  return new pkijs.AlgorithmIdentifier({ schema });
}

function toHash({ algorithmId }: pkijs.AlgorithmIdentifier, use: 'OAEP' | 'MGF1'): OaepHash {
  const hash = OAEP_HASHES.get(algorithmId);
  if (!hash) throw new Error(`Unsupported ${use} hash algorithm: ${algorithmId}`);
  return hash;
}

function toContentCipher({ algorithmId, algorithmParams }: pkijs.AlgorithmIdentifier) {
  const type = CONTENT_CIPHERS.get(algorithmId);
  if (!type) throw new Error(`Unsupported content encryption algorithm: ${algorithmId}`);
  const iv: unknown = algorithmParams;
  if (!(iv instanceof asn1js.OctetString)) throw new Error('Invalid CMS: IV not found');
  return { type, params: { iv: Misc.arrayBufferToString(iv.getValue()) } };
}
