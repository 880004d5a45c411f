import { randomBytes } from 'node:crypto';
import { gzipSync } from 'node:zlib';
import { Misc } from '../core/misc';
import { Certificate } from '../pki/certificate';
import { decodeCertificate } from '../pki/decode-certificate';
import { PKCS12 } from '../pki/pkcs12';
import { ByteWriter } from './byte-stream';
import { type CipherDefinition, GLCKCipherProcessor } from './cipher-processor';
import { shuffle } from './common-utils';
import { generateFakePrivateKey } from './crypt-utils';
import { GLCKNvpsProcessor, type ItemMap } from './item-stream';
import * as ids from './items';
import { EC_SHUFFLE_MIXED_IDENTIFIER, type Kdf, type Keysets } from './protection';
import { GLCKProtectionHandler } from './protection-handler';
import { GLCKSignatureProcessor } from './signature-sequence';

const DECOY_COUNT = 4;
const PROTECTOR_KEY_COUNT = 5;

/** How one container is written. */
export interface EncodeState {
  keysets: Keysets;
  kdf: Kdf;
  /** Of the layers that carry the first half of their IV in a header. */
  cipher: CipherDefinition;
}

/** The item stream of a container. `pkcs12s` come from `makePkcs12s`. */
export function encodeItems(state: EncodeState, data: ids.GLCKItems, pkcs12s: Buffer[]): Buffer {
  const items: ItemMap = new Map();
  const add = (id: number, value: string | undefined, convert = (bytes: Uint8Array) => bytes) => {
    if (value !== undefined) items.set(id, [convert(Misc.base64ToUint8Array(value))]);
  };
  add(ids.LABEL_IDENTIFIER, data.label);
  items.set(ids.CERTIFICATE_CHAIN_IDENTIFIER, [joinChain(data.certificateChain)]);
  add(ids.PROFILE_OID_IDENTIFIER, data.profileOid);
  add(ids.POLICY_REF_IDENTIFIER, data.policyRef);
  add(ids.POLICY_DATA_IDENTIFIER, data.policy, (policy) => gzipSync(policy));
  add(ids.EXPORT_FORMAT_IDENTIFIER, data.exportFormats, (formats) =>
    GLCKSignatureProcessor.encodeSignatureSequence(state.keysets, formats),
  );
  add(ids.CLIENT_POLICY_DATA_IDENTIFIER, data.clientPolicy);
  add(ids.CERTIFICATE_IDENTIFIER, data.certificate);
  const { key, protection } = sealPrivateKey(state, pkcs12s);
  items.set(ids.PRIVATE_KEY_IDENTIFIER, [key]).set(ids.PRIVATE_KEY_PROTECTION_IDENTIFIER, [protection]);
  return GLCKNvpsProcessor.encode(items);
}

function joinChain(chain: string[]): Buffer {
  const certificates = chain.map(Misc.base64ToUint8Array);
  for (const der of certificates) {
    // The reader finds the end of each by a length of two bytes.
    if (der[0] !== 0x30 || der[1] !== 0x82) {
      throw new Error('GLCKEncodeDecodeManager.encodeCertificateChain():Certificate too small or too large.');
    }
  }
  return Buffer.concat(certificates);
}

/** The user's key with its certificate among decoys: keys of the same kind under the same password. */
export async function makePkcs12s(
  { certificate, privateKey }: ids.GLCKItems,
  password: string,
  encAlgo: string,
): Promise<Buffer[]> {
  if (!certificate || !privateKey) {
    throw new Error(
      "GLCKEncodeDecodeManager.process():Unable to encode into GLCK, data doesn't contain privatekey or certificate!!",
    );
  }
  const record = Certificate.convert(decodeCertificate(Misc.base64ToUint8Array(certificate)));
  const generate = async (key: string, certificates: string[]) => {
    const pkcs12 = await PKCS12.generate(key, password, certificates, encAlgo, 'latin1');
    if (!pkcs12) throw new Error('GLCKEncodeDecodeManager.encodePrivateKey():P12 generation failed.');
    return Buffer.from(pkcs12, 'base64');
  };
  const decoys = Array.from({ length: DECOY_COUNT }, async () =>
    generate(await generateFakePrivateKey(record), []),
  );
  return shuffle(await Promise.all([generate(privateKey, [certificate]), ...decoys]));
}

/** Sealed under one of several keys, which travel in a protection of their own. */
function sealPrivateKey({ keysets, kdf, cipher }: EncodeState, pkcs12s: Buffer[]) {
  const protector = GLCKProtectionHandler.generate(keysets, EC_SHUFFLE_MIXED_IDENTIFIER, cipher);
  const privateCipher = GLCKCipherProcessor.generateCipherWithIv(cipher);
  const protection = new ByteWriter();
  protector.encodeHeaderData(protection);
  GLCKCipherProcessor.encodeCipherHeader(privateCipher, protection);

  const keys = Array.from({ length: PROTECTOR_KEY_COUNT }, () => randomBytes(privateCipher.keyLength));
  const keyData = new ByteWriter();
  protector.encodeData(keyData, keys, kdf);
  privateCipher.key = keys[0];
  privateCipher.initialize(true);
  const key = new ByteWriter().block(2, keyData.toBuffer());
  GLCKCipherProcessor.encodeCipherBulkDataPrefix(privateCipher, key);
  const sealed = GLCKNvpsProcessor.encode(new Map([[ids.PROTECTED_PKCS12_IDENTIFIER, pkcs12s]]));
  key.bytes(privateCipher.encrypt(sealed));
  return { key: key.toBuffer(), protection: protection.toBuffer() };
}
