import type { ByteReader } from './byte-stream';
import type { CipherDefinition } from './cipher-processor';
import { ecPeerForceProtection } from './ec-peer-force-protection';
import { ecShuffleMixedProtection, ecShuffleProtection } from './ec-shuffle-protection';
import { linkedListProtection } from './linked-list-protection';
import {
  type BodyDecoder,
  EC_PEER_FORCE_IDENTIFIER,
  EC_SHUFFLE_MIXED_IDENTIFIER,
  EC_SHUFFLE_STANDARD_IDENTIFIER,
  LINKED_LIST_STANDARD_IDENTIFIER,
  type Protection,
  type ProtectionEncoder,
  type ProtectionKeysets,
} from './protection';

const PROTECTIONS = {
  [LINKED_LIST_STANDARD_IDENTIFIER]: linkedListProtection,
  [EC_SHUFFLE_STANDARD_IDENTIFIER]: ecShuffleProtection,
  [EC_SHUFFLE_MIXED_IDENTIFIER]: ecShuffleMixedProtection,
  [EC_PEER_FORCE_IDENTIFIER]: ecPeerForceProtection,
};

/** Finds each protection by its id. */
export class GLCKProtectionHandler {
  static generate(
    keysets: ProtectionKeysets,
    id: keyof typeof PROTECTIONS,
    cipher: CipherDefinition,
  ): ProtectionEncoder {
    return PROTECTIONS[id].generate(keysets, cipher);
  }

  /** Leaves the stream behind the header. */
  static decodeHeader(keysets: ProtectionKeysets, stream: ByteReader): BodyDecoder {
    const id = stream.number(4);
    const protection = (PROTECTIONS as Partial<Record<number, Protection>>)[id];
    if (!protection) {
      throw new Error(`GLCKProtectionHandler.decodeHeader():Missing data handler, 0x${id.toString(16)}!`);
    }
    return protection.decodeHeader(keysets, stream);
  }
}
