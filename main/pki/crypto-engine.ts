import { webcrypto } from 'node:crypto';
import * as pkijs from 'pkijs';

/** Given to the toolkit with each call: what it has as its own belongs to whoever set it last. */
export const cryptoEngine = new pkijs.CryptoEngine({ name: 'node', crypto: webcrypto as Crypto });
