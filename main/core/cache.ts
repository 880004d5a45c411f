import { createCipheriv, createDecipheriv, createHash, randomBytes } from 'node:crypto';
import { mkdirSync, readFileSync, renameSync, rmSync, statSync } from 'node:fs';
import { sep } from 'node:path';
import { CACHE_KEY_PREFIX } from './build-settings';
import { CACHE_DIR } from './context-utils';
import { Logger } from './logger';
import { Misc } from './misc';
import { writeWholeFile } from './whole-file';

const log = Logger.getLogger('BaseCache');

const CIPHER = 'aes-256-cbc';
const IV_LENGTH = 16;

interface CachedItem {
  id: string;
  /** Base64 of the object's JSON text. */
  data: string;
  /** Milliseconds since 1970, when the item was stored. */
  date: number;
}

export type Cached<T> = T & { cachedDate: Date };

/** Records that survive a restart in an encrypted file of their own. Only `save` writes it. */
export class BaseCache<T extends object = Record<string, unknown>> {
  private readonly path: string;
  private readonly prekey: string;
  private cachedItems = new Map<string, CachedItem>();
  private loaded = false;
  /** The file is there, but could not be read. */
  private isUnread = false;

  /**
   * @param msTtl after which an item has expired; 0 or less keeps it for ever
   * @param keepsExpired until somebody replaces them: an old item is better than none
   */
  constructor(
    private readonly label: string,
    private readonly msTtl = -1,
    private readonly keepsExpired = false,
  ) {
    this.path = `${CACHE_DIR}${sep}${label}`;
    this.prekey = CACHE_KEY_PREFIX + this.path;
  }

  getLabel(): string {
    return this.label;
  }

  size(): number {
    this.clean();
    return this.cachedItems.size;
  }

  hasCurrent(): boolean {
    return this.getIds().some((id) => !this.isExpired(id));
  }

  getIds(): string[] {
    this.clean();
    return [...this.cachedItems.keys()];
  }

  get(id: string): Cached<T> | null {
    this.load();
    this.cleanItem(id);
    const item = this.cachedItems.get(id);
    return item ? parseItem<T>(item) : null;
  }

  getAll(): Cached<T>[] {
    this.clean();
    return [...this.cachedItems.values()].map((item) => parseItem<T>(item));
  }

  set(id: string, object: T): void {
    this.load();
    const data = Buffer.from(JSON.stringify(object)).toString('base64');
    this.cachedItems.set(id, { id, data, date: Date.now() });
  }

  remove(id: string): void {
    this.load();
    this.cachedItems.delete(id);
  }

  removeAll(): void {
    this.load();
    this.isUnread = false;
    this.cachedItems.clear();
  }

  isExpired(id: string): boolean {
    const item = this.cachedItems.get(id);
    return this.msTtl > 0 && item !== undefined && Date.now() > item.date + this.msTtl;
  }

  /** Reads the file once. Whatever becomes of that, the memory holds from then on. */
  load(): void {
    if (this.loaded) return;
    this.loaded = true;
    try {
      if (!statSync(this.path, { throwIfNoEntry: false })?.size) return;
      if (this.decrypt(readFileSync(this.path, 'utf8'))) {
        this.clean();
      } else {
        log.warn(`load():[${this.label}] decrypt() failed, removing the garbage cache file now.`);
        rmSync(this.path);
      }
    } catch (error) {
      this.isUnread = true;
      log.error(`load():[${this.label}]caught exception = ${Misc.getErrMsg(error)}`);
      log.error(`load():[${this.label}]Failed to load the cache, will only work on-memory`);
    }
  }

  clean(): void {
    this.load();
    for (const id of this.cachedItems.keys()) this.cleanItem(id);
  }

  private cleanItem(id: string): void {
    const item = this.cachedItems.get(id);
    // From a day on which the clock ran ahead: it would outlive all others.
    if (item) item.date = Math.min(item.date, Date.now());
    if (this.keepsExpired || !this.isExpired(id)) return;
    log.debug(`clean():[${this.label}]remove cache = ${id}`);
    this.cachedItems.delete(id);
  }

  encrypt(text: string): string {
    const iv = randomBytes(IV_LENGTH);
    const cipher = createCipheriv(CIPHER, this.key(), iv);
    const encrypted = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
    return `${iv.toString('base64')}|${encrypted.toString('base64')}`;
  }

  /** Replaces the items by those of a file's text. False leaves them as they were. */
  decrypt(text: string): boolean {
    const parts = text.split('|').map((part) => Buffer.from(part, 'base64'));
    const [iv, encrypted] = parts;
    if (parts.length !== 2 || !iv || !encrypted) return false;
    try {
      const decipher = createDecipheriv(CIPHER, this.key(), iv);
      const json = Buffer.concat([decipher.update(encrypted), decipher.final()]).toString();
      const items = Object.entries(JSON.parse(json) as Record<string, CachedItem>);
      // Damage can leave the list whole and hit one item, which would then fail whoever asks for them.
      for (const [, item] of items) parseItem(item);
      this.cachedItems = new Map(items);
      return true;
    } catch (error) {
      log.error(`decrypt():[${this.label}] caught exception = ${Misc.getErrMsg(error)}`);
      return false;
    }
  }

  save(): boolean {
    this.clean();
    try {
      mkdirSync(CACHE_DIR, { recursive: true });
      if (this.isUnread) this.loadLate();
      writeWholeFile(this.path, this.encrypt(JSON.stringify(Object.fromEntries(this.cachedItems))));
      log.info(`save():[${this.label}]Cache saved successfully`);
      return true;
    } catch (error) {
      log.error(`save():[${this.label}]caught exception = ${Misc.getErrMsg(error)}`);
      log.error(`save():[${this.label}]Failed to save the cache, will only work on-memory`);
      return false;
    }
  }

  /** Another program can hold a file for a moment, and what stands there must not be written over unread. */
  private loadLate(): void {
    const added = this.cachedItems;
    this.loaded = false;
    this.isUnread = false;
    this.load();
    for (const [id, item] of added) this.cachedItems.set(id, item);
    if (this.isUnread) renameSync(this.path, `${this.path}.unread`);
    this.isUnread = false;
  }

  private key(): Buffer {
    return createHash('sha256').update(this.prekey).digest();
  }
}

function parseItem<T>({ data, date }: CachedItem): Cached<T> {
  return { ...JSON.parse(Buffer.from(data, 'base64').toString()), cachedDate: new Date(date) };
}
