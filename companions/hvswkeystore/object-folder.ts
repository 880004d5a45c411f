import { createHash, randomBytes } from 'node:crypto';
import { readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { CKA } from '../../platform/cryptoki/constants';
import { type Attributes, isTrue } from './attributes';
import { isMissing, syncFolder, UNFINISHED, writeTogether, writeWhole } from './files';
import { seal, unseal } from './sealing';

export const ENDING = '.object.json';
/** Longer than the step in which today's file systems count time. */
const TIME_STEP_MS = 100;
const ABANDONED_AFTER_MS = 60 * 60 * 1000;

interface Entry {
  /** Inode and change time: another file of this name has another stamp. */
  stamp: string;
  /** What the file gives without the token's key: the attributes, or their sealed form. */
  content: Attributes | Buffer | undefined;
  /** A sealed object while the token is open. */
  opened?: Attributes;
}

type ObjectFile = { attributes: Record<string, string>; digest: string } | { sealed: string };

const toRecord = (attributes: Attributes) =>
  Object.fromEntries([...attributes].map(([type, value]) => [type.toString(16), value.toString('base64')]));

const fromRecord = (record: Record<string, string>): Attributes =>
  new Map(
    Object.entries(record).map(([type, value]) => [Number.parseInt(type, 16), Buffer.from(value, 'base64')]),
  );

const digestOf = (record: Record<string, string>) =>
  createHash('sha256').update(JSON.stringify(record)).digest('hex');

/** The content of an object's file, or nothing when the file is damaged. */
function parseObjectFile(text: string): Attributes | Buffer | undefined {
  try {
    const file = JSON.parse(text) as ObjectFile;
    if ('sealed' in file) return Buffer.from(file.sealed, 'base64');
    return file.digest === digestOf(file.attributes) ? fromRecord(file.attributes) : undefined;
  } catch {
    return undefined;
  }
}

/**
 * The objects of one token, each in a file of its own. What another process finished or removed shows at the
 * next look. Names sort in the order of creation.
 */
export class ObjectFolder {
  private entries = new Map<string, Entry>();
  private seen = { folderTime: -1n, since: 0, readAt: 0 };
  private newest = 0;

  constructor(
    private readonly path: string,
    /** What ties sealed objects to their token. */
    private readonly serial: string,
  ) {}

  /** Names and attributes of all objects, the private ones only with the token's key. */
  list(key: Buffer | undefined): [string, Attributes][] {
    this.refresh();
    const objects: [string, Attributes][] = [];
    for (const [name, entry] of this.entries) {
      const attributes = this.open(name, entry, key);
      if (attributes) objects.push([name, attributes]);
    }
    return objects;
  }

  /** The newest object that is wanted. Reads no more files than it must, and remembers none. */
  findNewest(isWanted: (object: Attributes) => boolean, key?: Buffer): Attributes | undefined {
    for (const file of readdirSync(this.path).sort().reverse()) {
      if (!file.endsWith(ENDING)) continue;
      const name = file.slice(0, -ENDING.length);
      const entry = this.read(name);
      const object = entry && this.open(name, entry, key);
      if (object && isWanted(object)) return object;
    }
    return undefined;
  }

  get(name: string, key: Buffer | undefined): Attributes | undefined {
    this.refresh();
    const entry = this.entries.get(name);
    return entry && this.open(name, entry, key);
  }

  /** Gives the names of the new objects, which belong together. Each of `taken` loses what it held. */
  add(
    objects: readonly Attributes[],
    key: Buffer | undefined,
    taken: readonly (string | undefined)[] = [],
  ): string[] {
    const files = objects.map((attributes, index) => {
      const name = taken[index] ?? this.chooseName();
      return { name, text: this.format(name, attributes, key) };
    });
    const names = files.map(({ name }) => name);
    try {
      writeTogether(files.map(({ name, text }) => [this.pathOf(name), text]));
    } catch (error) {
      for (const name of names) {
        if (!taken.includes(name)) rmSync(this.pathOf(name), { force: true });
      }
      throw error;
    } finally {
      this.forget(names);
    }
    return names;
  }

  write(name: string, attributes: Attributes, key: Buffer | undefined): void {
    writeWhole(this.pathOf(name), this.format(name, attributes, key));
    this.forget([name]);
  }

  remove(name: string): void {
    rmSync(this.pathOf(name), { force: true });
    this.forget([name]);
    syncFolder(this.path);
  }

  /** Forgets the private objects that were opened. */
  lock(): void {
    for (const entry of this.entries.values()) delete entry.opened;
  }

  /** File systems that count whole seconds wouldn't show an own change to the next look. */
  private forget(names: string[]): void {
    for (const name of names) this.entries.delete(name);
    this.seen.folderTime = -1n;
  }

  private chooseName(): string {
    // Once is enough to follow all that were there, also when the clock was set back.
    if (this.newest === 0) this.refresh();
    this.newest = Math.max(Date.now() * 1000, this.newest + 1);
    return `${this.newest.toString(16).padStart(14, '0')}-${randomBytes(4).toString('hex')}`;
  }

  /** The text of the object's file. */
  private format(name: string, attributes: Attributes, key: Buffer | undefined): string {
    const record = toRecord(attributes);
    let file: ObjectFile = { attributes: record, digest: digestOf(record) };
    if (isTrue(attributes, CKA.PRIVATE)) {
      if (!key) throw new Error('A private object needs the key of its token');
      const sealed = seal(key, `${this.serial}/${name}`, Buffer.from(JSON.stringify(record)));
      file = { sealed: sealed.toString('base64') };
    }
    return JSON.stringify(file);
  }

  private pathOf(name: string): string {
    return join(this.path, name + ENDING);
  }

  private open(name: string, entry: Entry, key: Buffer | undefined): Attributes | undefined {
    if (!Buffer.isBuffer(entry.content)) return entry.content;
    if (!key) return undefined;
    if (!entry.opened) {
      const plain = unseal(key, `${this.serial}/${name}`, entry.content);
      if (plain) entry.opened = fromRecord(JSON.parse(plain.toString('utf8')) as Record<string, string>);
    }
    return entry.opened;
  }

  private refresh(): void {
    const now = performance.now();
    const { mtimeNs } = statSync(this.path, { bigint: true });
    const { seen } = this;
    if (mtimeNs !== seen.folderTime) this.seen = { folderTime: mtimeNs, since: now, readAt: now };
    // A change within one step of the file system's clock leaves the folder's time as it was.
    else if (seen.readAt - seen.since > TIME_STEP_MS) return;
    else seen.readAt = now;

    const entries = new Map<string, Entry>();
    for (const file of readdirSync(this.path).sort()) {
      if (file.endsWith(UNFINISHED)) this.removeAbandoned(file);
      if (!file.endsWith(ENDING)) continue;
      const name = file.slice(0, -ENDING.length);
      const entry = this.read(name);
      if (entry) entries.set(name, entry);
      this.newest = Math.max(this.newest, Number.parseInt(name.slice(0, 14), 16) || 0);
    }
    this.entries = entries;
  }

  /** What a killed process left would keep a key that is long deleted. */
  private removeAbandoned(file: string): void {
    const path = join(this.path, file);
    const age = Date.now() - (statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? Date.now());
    if (age > ABANDONED_AFTER_MS) rmSync(path, { force: true });
  }

  private read(name: string): Entry | undefined {
    try {
      const { ino, ctimeNs } = statSync(this.pathOf(name), { bigint: true });
      const stamp = `${ino} ${ctimeNs}`;
      const known = this.entries.get(name);
      if (known?.stamp === stamp) return known;
      return { stamp, content: parseObjectFile(readFileSync(this.pathOf(name), 'utf8')) };
    } catch (error) {
      if (isMissing(error)) return undefined;
      throw error;
    }
  }
}
