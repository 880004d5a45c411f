import { unzipSync } from 'node:zlib';
import { Logger } from '../core/logger';
import { PKCS12 } from '../pki/pkcs12';
import { ByteReader } from './byte-stream';
import { GLCKCipherProcessor } from './cipher-processor';
import { GLCKNvpsProcessor, type ItemMap } from './item-stream';
import * as ids from './items';
import type { Kdf, Keysets } from './protection';
import { GLCKProtectionHandler } from './protection-handler';
import { GLCKSignatureProcessor } from './signature-sequence';

const logger = Logger.getLogger('GLCKEncodeDecodeManager');

/** A few compressed bytes can stand for gigabytes. */
const MAX_POLICY_LENGTH = 16 * 1024 * 1024;

/** Takes the item stream of a container, and the `kdf` that opened it. */
export async function decodeItems(
  keysets: Keysets,
  kdf: Kdf,
  stream: Uint8Array,
  password: string,
): Promise<ids.GLCKItems> {
  const items = GLCKNvpsProcessor.decode(stream);
  logger.info(`process():Decoded a total of ${items.size} items..`);
  const read = (id: number, convert = (value: Uint8Array) => value) => {
    const value = first(items, id);
    return (value && Buffer.from(convert(value)).toString('base64')) || undefined;
  };
  return {
    label: read(ids.LABEL_IDENTIFIER),
    profileOid: read(ids.PROFILE_OID_IDENTIFIER),
    policyRef: read(ids.POLICY_REF_IDENTIFIER),
    policy: read(ids.POLICY_DATA_IDENTIFIER, (value) =>
      value.length > 0 ? unzipSync(value, { maxOutputLength: MAX_POLICY_LENGTH }) : value,
    ),
    clientPolicy: read(ids.CLIENT_POLICY_DATA_IDENTIFIER),
    certificate: read(ids.CERTIFICATE_IDENTIFIER),
    certificateChain: splitChain(first(items, ids.CERTIFICATE_CHAIN_IDENTIFIER)),
    privateKey: await decodePrivateKey(keysets, kdf, items, password),
    exportFormats: read(ids.EXPORT_FORMAT_IDENTIFIER, (value) =>
      GLCKSignatureProcessor.decodeSignatureSequence(keysets, value),
    ),
  };
}

function first(items: ItemMap, id: number): Uint8Array | undefined {
  return items.get(id)?.[0];
}

function splitChain(bytes: Uint8Array = new Uint8Array()): string[] {
  const stream = new ByteReader(bytes);
  const chain: string[] = [];
  while (stream.left > 0) {
    const head = stream.take(4);
    chain.push(Buffer.concat([head, stream.take(head.readUInt16BE(2))]).toString('base64'));
  }
  return chain;
}

async function decodePrivateKey(
  keysets: Keysets,
  kdf: Kdf,
  items: ItemMap,
  password: string,
): Promise<string> {
  const key = first(items, ids.PRIVATE_KEY_IDENTIFIER);
  const protection = first(items, ids.PRIVATE_KEY_PROTECTION_IDENTIFIER);
  if (!key || !protection) fail("Couldn't get PRIVATE_KEY related data in bulk-stream!!");
  const opened = openPrivateKey(keysets, kdf, new ByteReader(key), new ByteReader(protection));
  const pkcs12s = GLCKNvpsProcessor.decode(opened).get(ids.PROTECTED_PKCS12_IDENTIFIER);
  if (!pkcs12s) fail("Couldn't get protected PKCS12 data from private key stream!!");
  let found = '';
  for (const pkcs12 of pkcs12s) {
    const { success, type, pkcs8 } = await PKCS12.parse(Buffer.from(pkcs12).toString('base64'), password);
    // The decoys open too, but have no certificate, and so no type.
    if (success && type === 'PKCS12') found = pkcs8;
  }
  // The windows know a wrong password by this text.
  return found || fail('Invalid data, decoding private key failed..!!');
}

function openPrivateKey(keysets: Keysets, kdf: Kdf, key: ByteReader, protection: ByteReader): Uint8Array {
  const keyData = new ByteReader(key.block(2));
  const openKeys = GLCKProtectionHandler.decodeHeader(keysets, protection);
  const cipher = GLCKCipherProcessor.decodeCipherHeader(protection);
  const [joined] = openKeys(keyData, kdf);
  if (!joined) fail('Bulk decoding failed while decoding private key..!!');
  GLCKCipherProcessor.decodeCipherBody(cipher, key);
  const sealed = key.rest();
  let opened: Uint8Array | undefined;
  for (const protectorKeys = new ByteReader(joined); protectorKeys.left > 0; ) {
    cipher.key = protectorKeys.take(cipher.keyLength);
    cipher.initialize(false);
    opened = cipher.decrypt(sealed) ?? opened;
  }
  return opened ?? fail('None of the protector keys worked!!');
}

function fail(reason: string): never {
  throw new Error(`GLCKEncodeDecodeManager.decodePrivateKey():${reason}`);
}
