/**
 * What a web page needs to use Halvern Keyward on the visitor's machine. Runs in browsers and in Node.js, and takes
 * nothing from the program: it stands for the clients that are out there.
 */

const CLIENT_HANDSHAKE = 'KEYWARD-CH';
const SERVER_HANDSHAKE = 'KEYWARD-SH';
/**
 * The two session keys come from the same secret and salt and differ by this label alone, which
 * gives each direction its own key.
 */
const SERVER_ENCRYPTION = 'KEYWARD-SERVER';
const CLIENT_ENCRYPTION = 'KEYWARD-CLIENT';

/**
 * In bytes. The IV travels in front of the ciphertext, and unseal cuts it off at this length, so
 * both ends have to agree on it.
 */
const IV_LENGTH = 16;

type Bytes = Uint8Array<ArrayBuffer>;

export interface Reply {
  success: boolean;
  error: string;
  // biome-ignore lint/suspicious/noExplicitAny: each command has members of its own
  [member: string]: any;
}

/** An encrypted session of five minutes. After that, or when `run` fails, open another one. */
export class LocalApiClient {
  /**
   * Private because the keys come out of a handshake: shakeHands builds the client, and open also
   * initializes it.
   */
  private constructor(
    private readonly address: string,
    readonly sessionId: string,
    private readonly encryptKey: CryptoKey,
    private readonly decryptKey: CryptoKey,
  ) {}

  static async open(address = 'http://localhost:8900'): Promise<LocalApiClient> {
    const client = await LocalApiClient.shakeHands(address);
    // Runs over the new session, so it also proves that both sides derived the same keys. Its
    // failure is thrown here, whereas run returns one as a reply.
    const { success, error } = await client.run('initialize');
    if (!success) throw new Error(error);
    return client;
  }

  /** Agrees on the keys. The program then waits for the command "initialize". */
  static async shakeHands(address: string): Promise<LocalApiClient> {
    // Not extractable holds for the private key alone; a public key can still be exported, as the
    // next line does.
    const own = await crypto.subtle.generateKey({ name: 'ECDH', namedCurve: 'P-256' }, false, ['deriveBits']);
    // Despite the name, this is the bare Base64 of the SPKI bytes, without PEM header lines.
    const pem = toBase64(new Uint8Array(await crypto.subtle.exportKey('spki', own.publicKey)));
    // Sent along in the clear, since the other side derives the same handshake key from it. It is
    // also the additional data of the encryption, so the payload opens only together with this
    // nonce.
    const nonce = random(64);
    const path = '/api/v1/handshake';
    const reply = await post(address, path, {
      id: crypto.randomUUID(),
      path,
      nonce: toBase64(nonce),
      payload: await seal(await nonceKey(nonce, CLIENT_HANDSHAKE), nonce, { dhkey: { pem } }),
    });
    if (!reply.payload) throw new Error('The handshake has failed');

    const serverNonce = fromBase64(reply.nonce);
    const answer = await unseal(await nonceKey(serverNonce, SERVER_HANDSHAKE), serverNonce, reply.payload);
    const curve = { name: 'ECDH', namedCurve: 'P-256' };
    // The list of usages must be empty for a public ECDH key; deriveBits belongs to the private
    // one.
    const serverKey = await crypto.subtle.importKey('spki', fromBase64(answer.dhkey.pem), curve, false, []);
    const shared = { name: 'ECDH', public: serverKey };
    const secret = new Uint8Array(await crypto.subtle.deriveBits(shared, own.privateKey, 256));
    // The order of the parts counts: server nonce, session id as UTF-8, then the hash of the
    // secret. Any difference between the two sides gives other keys, and the first command fails
    // to decrypt.
    const salt = join(serverNonce, new TextEncoder().encode(reply.sessionId), await sha256(secret));
    return new LocalApiClient(
      address,
      reply.sessionId,
      await deriveKey(secret, salt, CLIENT_ENCRYPTION),
      await deriveKey(secret, salt, SERVER_ENCRYPTION),
    );
  }

  /** Runs a command such as "token" or "sign". A command that fails is a reply too. */
  async run(command: string, parameter?: object): Promise<Reply> {
    const nonce = random(64);
    // Without a parameter the member is missing from the message, because JSON.stringify leaves
    // out undefined.
    const message = { command: `/api/v1/${command}`, parameter };
    const body = { nonce: toBase64(nonce), payload: await seal(this.encryptKey, nonce, message) };
    const reply = await post(this.address, '/api/v1/request', body, { authorization: this.sessionId });
    // No payload means that the request itself was refused. A command that failed comes back
    // encrypted, with success set to false.
    if (!reply.payload) throw new Error(reply.error);
    // The payload is JSON text once more, with a nonce of the program's own that has to be given
    // to unseal.
    const envelope = JSON.parse(reply.payload);
    return unseal(this.decryptKey, fromBase64(envelope.nonce), envelope.payload);
  }
}

async function post(address: string, path: string, body: object, headers = {}) {
  const response = await fetch(address + path, {
    method: 'POST',
    headers: { 'content-type': 'application/json', ...headers },
    body: JSON.stringify(body),
  });
  const reply = await response.json();
  // The program answers with JSON text inside a JSON string; only refusals are plain objects.
  if (typeof reply !== 'string') throw new Error(reply.error || `Status ${response.status}`);
  return JSON.parse(reply);
}

/**
 * For a nonce of 64 bytes the input is 96 bytes long, the nonce and its 32-byte hash, and the hash
 * serves as the salt too.
 */
async function nonceKey(nonce: Bytes, label: string): Promise<CryptoKey> {
  const hash = await sha256(nonce);
  return deriveKey(join(nonce, hash), hash, label);
}

async function deriveKey(secret: Bytes, salt: Bytes, label: string): Promise<CryptoKey> {
  // Web Crypto takes HKDF material only as not extractable.
  const material = await crypto.subtle.importKey('raw', secret, 'HKDF', false, ['deriveKey']);
  const derivation = { name: 'HKDF', hash: 'SHA-256', salt, info: new TextEncoder().encode(label) };
  const use = { name: 'AES-GCM', length: 256 };
  return crypto.subtle.deriveKey(derivation, material, use, false, ['encrypt', 'decrypt']);
}

/**
 * Gives Base64 of IV, ciphertext and tag. A message of 20 bytes becomes 16 + 20 + 16 = 52 bytes,
 * as Web Crypto appends the tag of 16 itself.
 */
async function seal(key: CryptoKey, additionalData: Bytes, message: object): Promise<string> {
  const iv = random(IV_LENGTH);
  const text = new TextEncoder().encode(JSON.stringify(message));
  const sealed = await crypto.subtle.encrypt({ name: 'AES-GCM', iv, additionalData }, key, text);
  return toBase64(join(iv, new Uint8Array(sealed)));
}

async function unseal(key: CryptoKey, additionalData: Bytes, payload: string) {
  const bytes = fromBase64(payload);
  const algorithm = { name: 'AES-GCM', iv: bytes.slice(0, IV_LENGTH), additionalData };
  // Rejects when the key, the additional data or a single byte of the payload differs, so no
  // altered text gets as far as the JSON parser.
  const text = await crypto.subtle.decrypt(algorithm, key, bytes.slice(IV_LENGTH));
  return JSON.parse(new TextDecoder().decode(text));
}

const random = (length: number) => crypto.getRandomValues(new Uint8Array(length));

const sha256 = async (bytes: Bytes) => new Uint8Array(await crypto.subtle.digest('SHA-256', bytes));

const join = (...parts: Bytes[]) => new Uint8Array(parts.flatMap((part) => [...part]));

/**
 * Makes one character of each byte first, because btoa fails on characters above 255.
 */
export const toBase64 = (bytes: Bytes) =>
  btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(''));

const fromBase64 = (text: string) => Uint8Array.from(atob(text), (character) => character.charCodeAt(0));
