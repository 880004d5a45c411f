import { randomUUID } from 'node:crypto';
import {
  appendFileSync,
  closeSync,
  createReadStream,
  createWriteStream,
  existsSync,
  fstatSync,
  mkdirSync,
  openSync,
} from 'node:fs';
import { rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { Writable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { createGzip } from 'node:zlib';
import {
  DATE_TOKEN,
  type DailyRotateConfig,
  formatTime,
  GZIP_EXTENSION,
  type LogFile,
  listLogFiles,
} from './log-files';

const UNITS = { k: 1024, m: 1024 ** 2, g: 1024 ** 3 };

/**
 * Writes a log file for each day, and the next one when a file is full. It takes its state from the folder, so
 * that a new start goes on where the last one ended. Emits "new" whenever it has begun a file.
 */
export class DailyFile extends Writable {
  private file: { fd: number; path: string; day: string; counter: number; size: number } | undefined;
  private readonly maxBytes: number;
  private compressing = Promise.resolve();
  private failed = false;

  constructor(
    private readonly config: DailyRotateConfig,
    private readonly now: () => Date = () => new Date(),
  ) {
    super({ decodeStrings: true });
    this.maxBytes = parseSize(config.maxSize);
  }

  // Written at once: the last line before a crash is the one that matters.
  override _write(line: Buffer, _encoding: BufferEncoding, done: () => void): void {
    try {
      const file = this.currentFile();
      appendFileSync(file.fd, line);
      file.size += line.length;
      this.failed = false;
    } catch (error) {
      // A full disk must neither end the program nor fill the console.
      if (!this.failed) console.error('DailyFile: cannot write the log file:', error);
      this.failed = true;
    }
    done();
  }

  override _destroy(error: Error | null, done: (error?: Error | null) => void): void {
    if (this.file) closeSync(this.file.fd);
    this.file = undefined;
    done(error);
  }

  private currentFile() {
    const day = formatTime(this.now(), this.config.datePattern);
    if (this.file?.day === day && this.file.size < this.maxBytes) return this.file;

    let file = this.open(day, this.file?.day === day ? this.file.counter + 1 : this.lastCounter(day));
    while (file.size >= this.maxBytes) {
      closeSync(file.fd);
      file = this.open(day, file.counter + 1);
    }
    if (this.file) closeSync(this.file.fd);
    this.file = file;
    // As they are now: files that another start of the program begins later aren't closed yet.
    const closed = listLogFiles(this.config).filter(({ fullPath }) => fullPath !== file.path);
    this.compressing = this.compressing
      .then(() => this.compress(closed))
      .catch((error) => console.error('DailyFile: cannot compress a log file:', error))
      .then(() => void this.emit('new', file.path));
    return file;
  }

  private open(day: string, counter: number) {
    const name = this.config.filename.replace(DATE_TOKEN, day) + (counter > 0 ? `.${counter}` : '');
    const path = join(this.config.dirname, name);
    mkdirSync(this.config.dirname, { recursive: true });
    const fd = openSync(path, 'a');
    return { fd, path, day, counter, size: fstatSync(fd).size };
  }

  /** The file where the day's log ended, or the one after it when that is compressed already. */
  private lastCounter(day: string): number {
    const files = listLogFiles(this.config).filter((file) => file.dateText === day);
    const last = Math.max(0, ...files.map((file) => file.counter));
    return files.some((file) => file.counter === last && file.zipped) ? last + 1 : last;
  }

  /** Also takes those that an earlier run left behind. */
  private async compress(closed: LogFile[]): Promise<void> {
    if (!this.config.zippedArchive) return;
    for (const { fullPath, zipped } of closed) {
      const target = fullPath + GZIP_EXTENSION;
      if (zipped || !existsSync(fullPath) || existsSync(target)) continue;
      // A second start of the program may be at the same file.
      const part = `${target}.${randomUUID()}`;
      try {
        await pipeline(createReadStream(fullPath), createGzip(), createWriteStream(part));
        await rename(part, target);
        await rm(fullPath, { force: true });
      } catch (error) {
        await rm(part, { force: true });
        if (existsSync(fullPath)) throw error;
      }
    }
  }
}

/** A number followed by "k", "m" or "g". Anything else sets no limit. */
function parseSize(text: string): number {
  const [, number, unit] = /^(\d+)([kmg])$/i.exec(text ?? '') ?? [];
  if (!Number(number)) return Number.POSITIVE_INFINITY;
  return Number(number) * UNITS[unit!.toLowerCase() as keyof typeof UNITS];
}
