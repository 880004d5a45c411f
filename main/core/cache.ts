import { createCipheriv, createDecipheriv, createHash, randomBytes } from 'node:crypto';
import { mkdirSync, readFileSync, renameSync, rmSync, statSync } from 'node:fs';
import { sep } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { CACHE_KEY_PREFIX } from './build-settings';
import { CACHE_DIR } from './context-utils';
import { Logger } from './logger';
import { Misc } from './misc';
import { startSlices } from './slices';
import { writeWholeFile, writeWholeFileAsync } from './whole-file';

const log = Logger.getLogger('BaseCache');

const CIPHER = 'aes-256-cbc';
const IV_LENGTH = 16;
/** Some records are as long as many others together. In base64, parts join only after every third byte. */
const PART_LENGTH = 3 * 256 * 1024;

/** As it stands in the file. */
interface StoredItem {
  id: string;
  /** Base64 of the object's JSON text. */
  data: string;
  /** Milliseconds since 1970, when the item was stored. */
  date: number;
  /** When it was first seen, while `date` lies ahead: the clock ran ahead then, or is behind now. */
  since?: number;
}

interface CachedItem<T> extends Omit<StoredItem, 'data'> {
  json: string;
  /** Decoded when somebody wants it. */
  record?: T;
}

export type Cached<T> = T & { cachedDate: Date };

/** What the files don't hold yet when the program ends is written then. */
const unsaved = new Set<{ save(): boolean }>();
process.on('exit', () => {
  for (const cache of unsaved) cache.save();
});

/**
 * Records that survive a restart in an encrypted file of their own, once `save` or `saveSoon` has written it. Who gets a
 * record may change its members, but not what lies inside them: that is everybody's.
 */
export class BaseCache<T extends object = Record<string, unknown>> {
  private readonly path: string;
  private readonly prekey: string;
  private cachedItems = new Map<string, CachedItem<T>>();
  private changes = 0;
  private saving: Promise<void> | undefined;
  private loaded = false;
  /** The file is there, but could not be read. */
  private isUnread = false;
  /** Hears of each item that has gone because it had expired. */
  onExpired?: (id: string) => void;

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
    const key = String(id);
    this.cleanItem(key);
    const item = this.cachedItems.get(key);
    return item ? this.read(item) : null;
  }

  getAll(): Cached<T>[] {
    this.clean();
    return [...this.cachedItems.values()].map((item) => this.read(item));
  }

  set(id: string, object: T): void {
    this.load();
    const item = toItem(id, object);
    this.cachedItems.set(item.id, item);
    this.changes++;
  }

  /** Has exactly these from now on. Until then the former ones stay, and everybody else has his turn. */
  async replaceAll(objects: readonly (T & { id: string })[]): Promise<void> {
    const items = new Map<string, CachedItem<T>>();
    await nextTurn();
    const giveWay = startSlices();
    for (const object of objects) {
      const item = toItem(object.id, object);
      items.set(item.id, item);
      // Whoever asked for them wants them all next.
      this.read(item);
      await giveWay();
    }
    this.removeAll();
    this.cachedItems = items;
  }

  remove(id: string): void {
    this.load();
    this.cachedItems.delete(String(id));
    this.changes++;
  }

  removeAll(): void {
    this.load();
    this.isUnread = false;
    this.cachedItems.clear();
    this.changes++;
  }

  isExpired(id: string): boolean {
    const item = this.cachedItems.get(id);
    return this.msTtl > 0 && item !== undefined && Date.now() > dateOf(item) + this.msTtl;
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
    const now = Date.now();
    // Else it would outlive all others. Once the clock is right again, its own date counts.
    if (item) item.since = item.date > now ? Math.min(dateOf(item), now) : undefined;
    if (this.keepsExpired || !this.isExpired(id)) return;
    log.debug(`clean():[${this.label}]remove cache = ${id}`);
    this.cachedItems.delete(id);
    this.onExpired?.(id);
  }

  encrypt(text: string): string {
    return [...this.encryptParts([text])].join('');
  }

  private *encryptParts(texts: Iterable<string>): Generator<string> {
    const iv = randomBytes(IV_LENGTH);
    const cipher = createCipheriv(CIPHER, this.key(), iv);
    yield `${iv.toString('base64')}|`;
    for (const text of texts) yield cipher.update(text, 'utf8', 'base64');
    yield cipher.final('base64');
  }

  /** Replaces the items by those of a file's text. False leaves them as they were. */
  decrypt(text: string): boolean {
    const parts = text.split('|').map((part) => Buffer.from(part, 'base64'));
    const [iv, encrypted] = parts;
    if (parts.length !== 2 || !iv || !encrypted) return false;
    try {
      const decipher = createDecipheriv(CIPHER, this.key(), iv);
      const json = Buffer.concat([decipher.update(encrypted), decipher.final()]).toString();
      const items = Object.entries(JSON.parse(json) as Record<string, StoredItem>).map(
        ([key, { data, ...item }]) =>
          [key, { ...item, json: Buffer.from(data, 'base64').toString() }] as [string, CachedItem<T>],
      );
      // Damage can leave the list whole and hit one item, which would then fail whoever asks for them.
      for (const [, item] of items) this.read(item);
      this.cachedItems = new Map(items);
      return true;
    } catch (error) {
      log.error(`decrypt():[${this.label}] caught exception = ${Misc.getErrMsg(error)}`);
      return false;
    }
  }

  save(): boolean {
    try {
      this.prepare();
      writeWholeFile(this.path, this.encrypt([...toJson(this.cachedItems)].join('')));
      log.info(`save():[${this.label}]Cache saved successfully`);
      return true;
    } catch (error) {
      this.reportFailure(error);
      return false;
    }
  }

  /**
   * The same for thousands of records, while everybody else has his turn. Changes that come meanwhile are written too.
   * Never fails.
   */
  saveSoon(): Promise<void> {
    unsaved.add(this);
    this.saving ??= this.saveAll().finally(() => {
      this.saving = undefined;
      unsaved.delete(this);
    });
    return this.saving;
  }

  private async saveAll(): Promise<void> {
    let written: number;
    do {
      await nextTurn();
      written = this.changes;
      try {
        this.prepare();
        let text = '';
        const giveWay = startSlices();
        for (const part of this.encryptParts(toJson(this.cachedItems))) {
          text += part;
          await giveWay();
        }
        await writeWholeFileAsync(this.path, text);
      } catch (error) {
        this.reportFailure(error);
      }
    } while (written !== this.changes);
  }

  private prepare(): void {
    this.clean();
    mkdirSync(CACHE_DIR, { recursive: true });
    if (this.isUnread) this.loadLate();
  }

  private reportFailure(error: unknown): void {
    log.error(`save():[${this.label}]caught exception = ${Misc.getErrMsg(error)}`);
    log.error(`save():[${this.label}]Failed to save the cache, will only work on-memory`);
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

  private read(item: CachedItem<T>): Cached<T> {
    item.record ??= JSON.parse(item.json) as T;
    return { ...item.record, cachedDate: new Date(dateOf(item)) };
  }

  private key(): Buffer {
    return createHash('sha256').update(this.prekey).digest();
  }
}

/** Some web services number their records, and JSON takes only texts for keys. */
const toItem = <T>(id: string, object: T): CachedItem<T> => ({
  id: String(id),
  json: JSON.stringify(object),
  date: Date.now(),
});

const dateOf = ({ date, since = date }: Pick<StoredItem, 'date' | 'since'>) => since;

/** The items as they are now, in parts that make one JSON text. */
function* toJson(items: ReadonlyMap<string, CachedItem<unknown>>): Generator<string> {
  let mark = '{';
  for (const { id, json, date, since } of [...items.values()]) {
    const data = Buffer.from(json);
    const key = JSON.stringify(id);
    let text = `${mark}${key}:{"id":${key},"data":"`;
    for (let start = 0; start < data.length; start += PART_LENGTH) {
      yield text + data.toString('base64', start, start + PART_LENGTH);
      text = '';
    }
    yield `${text}",${JSON.stringify({ date, since }).slice(1)}`;
    mark = ',';
  }
  yield mark === '{' ? '{}' : '}';
}
