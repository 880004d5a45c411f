import * as core from 'webcrypto-core';
import type { AttributeTemplate } from '../../platform/cryptoki/template';
import { objectTypes, TokenObject } from '../../platform/cryptoki/token-object';
import { Logger } from '../core/logger';
import type { Crypto } from './crypto';
import { CryptoKey, KEY_CLASSES } from './crypto-key';
import { type AlgorithmArgument, prepareAlgorithm } from './key-algorithm';
import { createCryptoKey } from './key-kinds';
import { logged } from './logged';
import { readObjects } from './read-object';

const log = Logger.getLogger('KeyStorage');

const OBJECT_TYPES = [KEY_CLASSES.private, KEY_CLASSES.public, KEY_CLASSES.secret];

/** The key objects of a token, by their ids. Every call asks the token. */
export class KeyStorage {
  constructor(readonly crypto: Crypto) {}

  /** The ids of all key objects, also of those that the program can't use. */
  async keys(): Promise<string[]> {
    return logged(log, 'keys', () => this.readAll(CryptoKey.getID));
  }

  /** All keys that the program can use, or those with one CKA_ID, in hex. */
  async keymap(ckaId?: string): Promise<Map<string, CryptoKey>> {
    return logged(log, 'keymap', async () => {
      const wanted = ckaId === undefined ? {} : { id: Buffer.from(ckaId, 'hex') };
      const keys = await this.readAll((object) => createCryptoKey(object), wanted);
      log.info(`keymap():Number of keys = ${keys.length}`);
      return new Map(keys.map((key) => [key.id, key]));
    });
  }

  /** The key with this id alone; none when it is gone. */
  async keymapOf(id: string): Promise<Map<string, CryptoKey>> {
    const object = this.getItemById(id);
    return new Map(object ? [[id, createCryptoKey(object)]] : []);
  }

  /** Given usages and a given extractable flag replace those of the token. */
  async getItem(id: string): Promise<CryptoKey>;
  async getItem(id: string, algorithm: AlgorithmArgument, usages: KeyUsage[]): Promise<CryptoKey>;
  async getItem(
    id: string,
    algorithm: AlgorithmArgument,
    extractable: boolean,
    usages: KeyUsage[],
  ): Promise<CryptoKey>;
  async getItem(
    id: string,
    algorithm?: AlgorithmArgument,
    ...rest: [] | [KeyUsage[]] | [boolean, KeyUsage[]]
  ): Promise<CryptoKey> {
    const object = this.getItemById(id);
    if (!object) throw new Error(`The key storage item ${id} was not found`);
    const usages = rest.at(-1) as KeyUsage[] | undefined;
    const key = createCryptoKey(object, algorithm ? prepareAlgorithm(algorithm) : undefined, usages);
    if (typeof rest[0] === 'boolean') key.extractable = rest[0];
    return key;
  }

  getItemById(id: string): TokenObject | undefined {
    return logged(log, 'getItemById', () => {
      log.info(`getItemById():id = ${id}`);
      const [kind = '', handle = ''] = id.split('-');
      if (!Object.hasOwn(KEY_CLASSES, kind)) return undefined;
      // The id names the object. A search would go through the whole token.
      const named = new TokenObject(Buffer.from(handle, 'hex'), this.crypto.session);
      if (isTokenKey(named, id)) return named.toTyped();
      const objectClass = KEY_CLASSES[kind as keyof typeof KEY_CLASSES];
      const ckaId = Buffer.from(id.slice(id.lastIndexOf('-') + 1), 'hex');
      const matches = this.crypto.session.find({ class: objectClass, token: true, id: ckaId });
      return [...matches].find((object) => CryptoKey.getID(object) === id)?.toTyped();
    });
  }

  /** The id of the key as a token object: a key that ends with its session is copied. */
  async setItem(key: CryptoKey): Promise<string> {
    if (!(key instanceof CryptoKey)) throw new core.CryptoError('Parameter 1 is not P11CryptoKey');
    if (this.getItemById(key.id)) return key.id;
    const { session, templateBuilder } = this.crypto;
    const template = templateBuilder.build({ action: 'copy', type: key.type, attributes: { token: true } });
    return CryptoKey.getID(session.copy(key.key, template));
  }

  async removeItem(id: string): Promise<void> {
    const object = this.getItemById(id);
    if (object) this.crypto.session.destroy(object);
  }

  async hasItem(key: CryptoKey): Promise<boolean> {
    return this.getItemById(key.id) !== undefined;
  }

  async indexOf(key: CryptoKey): Promise<string | undefined> {
    const isOnToken = key instanceof CryptoKey && key.key.getAttribute('token');
    return isOnToken ? CryptoKey.getID(key.key) : undefined;
  }

  async clear(): Promise<void> {
    const { session } = this.crypto;
    const objects = OBJECT_TYPES.flatMap((type) => [...session.find({ class: type, token: true })]);
    for (const object of objects) session.destroy(object);
  }

  /** A key that can't be read or used doesn't hide the others. Throws when the token doesn't answer. */
  private readAll<T>(read: (object: TokenObject) => T, wanted: AttributeTemplate = {}): Promise<T[]> {
    const { session } = this.crypto;
    const objects = OBJECT_TYPES.flatMap((type) => {
      const found = [...session.find({ ...wanted, class: type, token: true })];
      return found.map(objectTypes.get(type)!);
    });
    return readObjects(session, objects, read);
  }
}

function isTokenKey(object: TokenObject, id: string): boolean {
  try {
    return CryptoKey.getID(object) === id && object.getAttribute('token');
  } catch {
    return false;
  }
}
