import { createHash, createPublicKey, diffieHellman, generateKeyPairSync, randomBytes } from 'node:crypto';
import { isRecord } from '../../../common/is-record';
import {
  CLIENT_ENCRYPTION_LABEL,
  CLIENT_HANDSHAKE_LABEL,
  SERVER_ENCRYPTION_LABEL,
  SERVER_HANDSHAKE_LABEL,
} from '../../core/build-settings';
import { Misc } from '../../core/misc';
import { deriveKey, deriveNonceKey, open, seal } from './sealed-payload';

const CURVE = 'prime256v1';
const NONCE_LENGTH = 64;

export const createNonce = () => randomBytes(NONCE_LENGTH);

export interface SessionKeys {
  clientDecryptKey: Buffer;
  serverEncryptKey: Buffer;
}

/** Agrees on the keys of a session. Throws for a request that doesn't prove to speak the same protocol. */
export function agreeOnKeys(
  body: Record<string, unknown>,
  sessionId: string,
  nonce: Buffer,
): SessionKeys & { payload: string } {
  const clientKey = readClientKey(body);
  const own = generateKeyPairSync('ec', { namedCurve: CURVE });
  const secret = diffieHellman({ privateKey: own.privateKey, publicKey: clientKey });
  const salt = Buffer.concat([nonce, Buffer.from(sessionId), createHash('sha256').update(secret).digest()]);
  const answer = {
    created: new Date().toISOString(),
    algorithm: 'ECDH',
    dhkey: {
      type: 'spki',
      pem: own.publicKey.export({ type: 'spki', format: 'der' }).toString('base64'),
    },
  };
  return {
    serverEncryptKey: deriveKey(secret, salt, SERVER_ENCRYPTION_LABEL),
    clientDecryptKey: deriveKey(secret, salt, CLIENT_ENCRYPTION_LABEL),
    payload: seal(deriveNonceKey(nonce, SERVER_HANDSHAKE_LABEL), nonce, JSON.stringify(answer)),
  };
}

function readClientKey({ nonce, payload }: Record<string, unknown>) {
  if (typeof nonce !== 'string' || !Misc.isValidBase64(nonce)) throw new Error('The nonce is no base64');
  const clientNonce = Buffer.from(nonce, 'base64');
  const message = open(deriveNonceKey(clientNonce, CLIENT_HANDSHAKE_LABEL), clientNonce, String(payload));
  const pem = isRecord(message) && isRecord(message.dhkey) ? message.dhkey.pem : undefined;
  if (typeof pem !== 'string') throw new Error("There is no client's key");
  const key = createPublicKey({
    key: Buffer.from(Misc.base64ToUint8Array(pem)),
    format: 'der',
    type: 'spki',
  });
  if (key.asymmetricKeyDetails?.namedCurve !== CURVE) throw new Error("The client's key is not on P-256");
  return key;
}
