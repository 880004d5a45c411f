import type { ProfileValueSource } from '../../../common/cert-profile';
import type { UserInfo } from '../../../common/user-info';
import { CertReqInfoGenError, type ProfileEntry } from './cert-req-info-gen-error';

/** Where values come from that a profile leaves open. */
export interface Sources {
  /** What the user typed, by the id of the profile's entry. */
  inputs: ReadonlyMap<string, string>;
  userInfo: UserInfo;
}

/**
 * The values that an entry's source gives: none when an optional one is missing, or when only the web service
 * knows it. `fixed` is what the profile itself says.
 */
export function findValues<T = string>(
  entry: ProfileEntry,
  fixed: T | undefined,
  { inputs, userInfo }: Sources,
): (T | string)[] {
  if (entry.source === 'FIXED_VALUE') return fixed ? [fixed] : missingValue(entry);
  if (entry.source === 'USER_INPUT') {
    const input = inputs.get(entry.id);
    return input ? [input] : missingValue(entry);
  }
  if (entry.source === 'USER_INFO') {
    const values = [userInfo.getValue(entry.sourceField ?? '') || []].flat();
    assertSingle(entry, values);
    return values.length > 0 ? values : missingValue(entry);
  }
  return [];
}

const MISSING = {
  FIXED_VALUE: 'MalformedProfile',
  USER_INPUT: 'NotFoundRequiredUserInput',
  USER_INFO: 'NotFoundRequiredUserInfo',
} as const;

/** Gives no values, unless there must be some. */
export function missingValue(entry: ProfileEntry): [] {
  if (entry.mandatory && isKnown(entry.source)) {
    throw new CertReqInfoGenError(MISSING[entry.source], entry.id, entry);
  }
  return [];
}

const isKnown = (source: ProfileValueSource): source is keyof typeof MISSING =>
  Object.hasOwn(MISSING, source);

export function assertSingle(entry: ProfileEntry, values: readonly unknown[]): void {
  if (values.length > 1 && !entry.multiValue) {
    throw new CertReqInfoGenError('MultipleUserInfoValues', entry.id, entry);
  }
}

/** For names, whose entries have to say where the value comes from, and to bring along a fixed one. */
export function assertNameSource<Entry extends ProfileEntry>(
  entry: Entry,
  unsupported: (source: string) => Error,
): Entry {
  if (!isKnown(entry.source)) throw unsupported(String(entry.source));
  return { ...entry, mandatory: entry.mandatory || entry.source === 'FIXED_VALUE' };
}

/** One text for each name: a multi-valued entry has one on each line, and an empty line is one too. */
export function toNameTexts(entry: ProfileEntry, values: string[]): string[] {
  if (values.length === 0) return [];
  const text = values.join('\n');
  return entry.multiValue ? splitLines(text) : [text];
}

export function splitLines(text: string): string[] {
  return text.split(/\r\n|\r|\n/);
}
