import { type FSWatcher, readFileSync, watch } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { isRecord } from '../../../common/is-record';
import type { ModuleLogger } from '../logger';
import { decodeSettings } from './settings-text';

/** An editor empties a file before it writes it: reading a moment later mostly finds it whole. */
const SETTLE_MS = 100;

/** A JSON file with one object, read at the start and again whenever someone edits it. Never written here. */
export class WatchedSettings<T extends object> {
  readonly file: string;
  protected content: T;
  private readonly listeners: ((next: T, previous: T) => void)[] = [];
  private watcher?: FSWatcher;
  private timer?: NodeJS.Timeout;

  /**
   * Throws when the file is there but can't be read.
   * @param findFault names the place that makes a content unusable
   */
  constructor(
    folder: string,
    name: string,
    protected readonly log: () => ModuleLogger,
    private readonly findFault: (settings: Record<string, unknown>) => string | undefined,
  ) {
    this.file = join(folder, `${name}.json`);
    this.content = this.load() ?? this.absent();
    this.watch();
  }

  /** A deep copy: nobody holds the stored objects. */
  read(): T {
    return structuredClone(this.content);
  }

  onDidAnyChange(listener: (next: T, previous: T) => void): void {
    this.listeners.push(listener);
  }

  close(): void {
    clearTimeout(this.timer);
    this.watcher?.close();
  }

  /** What holds while there is no file. */
  protected absent(): T {
    return {} as T;
  }

  /** Nothing when there is no file. */
  protected load(): T | undefined {
    let text: string;
    try {
      text = decodeSettings(readFileSync(this.file));
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined;
      throw error;
    }
    // A crash or a full disk can leave a file without content. While the program runs, an editor is about to fill it.
    if (this.content === undefined && /^[\s\0]*$/.test(text)) return undefined;
    const settings = parseSettings(text, this.file);
    const fault = this.findFault(settings);
    if (fault) throw new Error(`${this.file} can't be used: ${fault}`);
    return settings as T;
  }

  /** Takes over an edit from outside. False while the file is unreadable: then the last readable content holds. */
  protected refresh(): boolean {
    let next: T;
    try {
      next = this.adopt(this.load() ?? this.absent());
    } catch (error) {
      this.log().warn(`refresh():${this.file} can't be read, keeping the settings as they are: ${error}`);
      return false;
    }
    this.replace(next);
    return true;
  }

  /** Makes what was read while the program runs into what holds. */
  protected adopt(content: T): T {
    return content;
  }

  protected replace(next: T): void {
    if (isDeepStrictEqual(next, this.content)) return;
    const previous = this.content;
    this.content = next;
    for (const listener of this.listeners) listener(structuredClone(next), structuredClone(previous));
  }

  /** The folder is watched, not the file: that may be absent, or replaced by another one. */
  private watch(): void {
    const failed = (error: unknown) => {
      this.log().warn(`watch():changes of ${this.file} by hand count from the next start on: ${error}`);
    };
    try {
      this.watcher = watch(dirname(this.file), { persistent: false }, (_, name) => {
        if (name !== null && name !== basename(this.file)) return;
        this.timer ??= setTimeout(() => {
          this.timer = undefined;
          this.refresh();
        }, SETTLE_MS).unref();
      });
      this.watcher.on('error', failed);
    } catch (error) {
      failed(error);
    }
  }
}

function parseSettings(text: string, file: string): Record<string, unknown> {
  let settings: unknown;
  try {
    settings = JSON.parse(text);
  } catch (error) {
    // The engine may quote the text around the fault, and a password may stand there.
    const reason = (error as Error).message.replace(/, .* is not valid JSON$/s, '');
    throw new SyntaxError(`${file} isn't valid JSON: ${reason}`);
  }
  if (!isRecord(settings)) throw new Error(`${file} doesn't hold a JSON object`);
  return settings;
}
