import { copyFileSync } from 'node:fs';
import { isDeepStrictEqual } from 'node:util';
import { compare, gt, lte, valid } from 'semver';
import { isRecord } from '../../../common/is-record';
import type { ModuleLogger } from '../logger';
import { writeWholeFile } from '../whole-file';
import { WatchedSettings } from './watched-settings';

/** Brings the settings of an older version to its own. */
export type Migration<T> = (settings: T) => void;

export interface MigrationContext {
  fromVersion: string;
  toVersion: string;
}

interface Migrations<T> {
  steps: Record<string, Migration<T>>;
  /** Names the place that makes a content unusable. */
  findFault(settings: Record<string, unknown>): string | undefined;
  /** Steps above the program's version wait for a later one. */
  programVersion: string;
  beforeEach(settings: T, context: MigrationContext): void;
}

const UNVERSIONED = '0.0.0';

/** The member of the file that records the last migration. */
const INTERNAL = '__internal__';

/** The program's own settings file. */
export class SettingsStore<T extends object> extends WatchedSettings<T> {
  private version = UNVERSIONED;

  constructor(
    folder: string,
    name: string,
    log: () => ModuleLogger,
    private readonly migrations: Migrations<T>,
  ) {
    super(folder, name, log, migrations.findFault);
    this.content = this.migrate(this.content, recordedVersion(this.content) ?? UNVERSIONED);
  }

  override read(): T {
    return withoutVersion(super.read());
  }

  /** Writes what the edit changes, and tells the listeners before it returns. */
  change(edit: (settings: T) => void): void {
    // An edit by hand of the last moment must not be written over, and one with a slip in it not be lost.
    const isReadable = this.refresh();
    const settings = this.read();
    edit(settings);
    if (isDeepStrictEqual(settings, this.read())) return;
    if (!isReadable) copyFileSync(this.file, `${this.file}.unread`);
    this.replace(this.write(settings, this.version));
  }

  /** Somebody may have put the file of an older version back. */
  protected override adopt(content: T): T {
    return this.migrate(content, recordedVersion(content) ?? this.version);
  }

  /** A file deleted while the program runs comes back with the next change. */
  protected override absent(): T {
    return this.content ?? super.absent();
  }

  /** Gives the content as the file now holds it. */
  private write(settings: T, version: string): T {
    const stored = { ...settings, [INTERNAL]: { migrations: { version } } };
    const text = JSON.stringify(stored, undefined, 2);
    writeWholeFile(this.file, `${text}\n`);
    return JSON.parse(text);
  }

  /** What a failing step did before its error stays, and so do the steps before it. */
  private migrate(content: T, fromVersion: string): T {
    const { steps, programVersion, beforeEach } = this.migrations;
    this.version = fromVersion;
    const due = Object.keys(steps)
      .filter((version) => gt(version, fromVersion) && lte(version, programVersion))
      .sort(compare);
    if (due.length === 0) return content;
    const settings = withoutVersion(content);
    let written = content;
    try {
      for (const version of due) {
        beforeEach(settings, { fromVersion: this.version, toVersion: version });
        steps[version]!(settings);
        this.version = version;
      }
    } finally {
      written = this.write(settings, this.version);
    }
    return written;
  }
}

function withoutVersion<T extends object>(content: T): T {
  const { [INTERNAL]: _, ...settings } = content as Record<string, unknown>;
  return settings as T;
}

/** Nothing in a file that was written by hand. */
function recordedVersion(content: object): string | undefined {
  const internal = (content as Record<string, unknown>)[INTERNAL];
  const migrations = isRecord(internal) ? internal.migrations : undefined;
  const version = isRecord(migrations) ? migrations.version : undefined;
  return (typeof version === 'string' && valid(version)) || undefined;
}
