import { createPublicKey, generateKeyPairSync, type KeyObject, randomBytes } from 'node:crypto';
import { GLCKCipherProcessor } from './cipher-processor';
import { drawFromUpperHalf } from './common-utils';
import { openBody, sealBody } from './ec-agreement';
import { EC_SHUFFLE_MIXED_IDENTIFIER, EC_SHUFFLE_STANDARD_IDENTIFIER, type Protection } from './protection';

/** A key of the upper half of BETA agrees with a new one, whose public half stands in the header. */
function ecShuffle(id: number, mix: (data: Uint8Array) => Uint8Array, unmix: typeof mix): Protection {
  return {
    generate({ BETA }, definition) {
      const { publicKey } = generateKeyPairSync('ec', { namedCurve: 'secp224r1' });
      const cipher = GLCKCipherProcessor.generateCipherWithIv(definition);
      const privateKey = drawFromUpperHalf(BETA);
      return {
        encodeHeaderData(stream) {
          stream.number(4, id).block(2, publicKey.export({ format: 'der', type: 'spki' }));
          GLCKCipherProcessor.encodeCipherHeader(cipher, stream);
        },
        encodeData(stream, chunks, kdf) {
          sealBody(stream, cipher, [privateKey, publicKey], mix(Buffer.concat(chunks)), kdf);
        },
      };
    },

    decodeHeader({ BETA }, stream) {
      const publicKey = createPublicKey({ key: stream.block(2), format: 'der', type: 'spki' });
      const cipher = GLCKCipherProcessor.decodeCipherHeader(stream);
      return (body, kdf) => {
        const pairs = BETA.slice(BETA.length / 2).map((key): [KeyObject, KeyObject] => [key, publicKey]);
        const opened = openBody(body, cipher, pairs, kdf);
        return opened ? [unmix(opened)] : [];
      };
    },
  };
}

const asIs = (data: Uint8Array) => data;

export const ecShuffleProtection = ecShuffle(EC_SHUFFLE_STANDARD_IDENTIFIER, asIs, asIs);

/** Behind each byte of the data stands a random one. */
export const ecShuffleMixedProtection = ecShuffle(
  EC_SHUFFLE_MIXED_IDENTIFIER,
  (data) => {
    const mixed = randomBytes(2 * data.length);
    for (const [i, byte] of data.entries()) mixed[2 * i] = byte;
    return mixed;
  },
  (mixed) => mixed.filter((_, i) => i % 2 === 0),
);
