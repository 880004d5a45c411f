import { createPublicKey, type KeyObject, randomInt } from 'node:crypto';
import { GLCKCipherProcessor } from './cipher-processor';
import { openBody, sealBody } from './ec-agreement';
import { EC_PEER_FORCE_IDENTIFIER, type Protection } from './protection';

/** How far apart the two keys may lie. */
const OFFSET = 4;

/** Two keys of BETA that lie close together agree. The reader tries every such pair. */
export const ecPeerForceProtection: Protection = {
  generate({ BETA }, definition) {
    const quarter = BETA.length / 4;
    const start = BETA.length / 2 + randomInt(quarter);
    const cipher = GLCKCipherProcessor.generateCipherWithIv(definition);
    const first = randomInt(quarter);
    // Never past an end of the window: no reader would find such a pair.
    const second = randomInt(Math.max(first - OFFSET, 0), Math.min(first + OFFSET + 1, quarter));
    const [own, peer] = [BETA[start + first]!, BETA[start + second]!];
    return {
      encodeHeaderData(stream) {
        stream.number(4, EC_PEER_FORCE_IDENTIFIER);
        stream
          .number(3, start)
          .number(3, start + quarter)
          .number(3, OFFSET);
        GLCKCipherProcessor.encodeCipherHeader(cipher, stream);
      },
      encodeData(stream, chunks, kdf) {
        sealBody(stream, cipher, [own, createPublicKey(peer)], Buffer.concat(chunks), kdf);
      },
    };
  },

  decodeHeader({ BETA }, stream) {
    // The window doesn't narrow the search.
    stream.take(6);
    const offset = stream.number(3);
    const cipher = GLCKCipherProcessor.decodeCipherHeader(stream);
    return (body, kdf) => {
      const opened = openBody(body, cipher, closePairs(BETA, offset), kdf);
      return opened ? [opened] : [];
    };
  },
};

/** The first and the last key count as neighbours. The order within a pair makes no difference to its secret. */
function* closePairs(keys: KeyObject[], offset: number): Generator<[KeyObject, KeyObject]> {
  for (const [i, own] of keys.entries()) {
    for (const [distance, peer] of keys.slice(i).entries()) {
      if (distance % (keys.length - 1) <= offset) yield [own, createPublicKey(peer)];
    }
  }
}
