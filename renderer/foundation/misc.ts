import dayjs from 'dayjs';

const DATE = { year: 'numeric', month: 'short', day: '2-digit' } as const;
const TIME = { hour: '2-digit', minute: '2-digit', second: '2-digit', hourCycle: 'h23' } as const;

/** A function takes only so many arguments at once. */
const CHUNK_LENGTH = 10_000;

type DateLike = Date | string | number;

/** Small helpers of the screens. */
export class Misc {
  /** The text of a failure, whatever was thrown. */
  static getErrMsg(error: unknown): string {
    const { message, what } = Object(error) as { message?: unknown; what?: unknown };
    const text = typeof error === 'string' ? error : (message ?? what);
    return text && typeof text === 'string' ? text : (JSON.stringify(error) ?? String(error));
  }

  /** The whole file; it is never shortened. */
  static readFileAsBase64(file: Blob): Promise<string> {
    return new Promise((resolve, reject) => {
      const reader = new FileReader();
      reader.onerror = () => reject(reader.error);
      reader.onload = () => resolve(String(reader.result).split(',')[1] ?? '');
      reader.readAsDataURL(file);
    });
  }

  static utf8ToBase64(text: string): string {
    return Misc.arrayBufferToBase64(new TextEncoder().encode(text));
  }

  static base64ToArrayBuffer(text: string): ArrayBuffer {
    const characters = atob(text);
    const bytes = new Uint8Array(characters.length);
    for (let index = 0; index < bytes.length; index++) bytes[index] = characters.charCodeAt(index);
    return bytes.buffer;
  }

  static arrayBufferToBase64(buffer: ArrayBuffer | Uint8Array): string {
    const bytes = new Uint8Array(buffer);
    let characters = '';
    for (let start = 0; start < bytes.length; start += CHUNK_LENGTH) {
      characters += String.fromCharCode(...bytes.subarray(start, start + CHUNK_LENGTH));
    }
    return btoa(characters);
  }

  /** A name without a dot is taken for an extension as a whole. */
  static getFileExtension(name: string): string {
    return name.slice(name.lastIndexOf('.') + 1);
  }

  static compareMaps(a: ReadonlyMap<unknown, unknown>, b: ReadonlyMap<unknown, unknown>): boolean {
    const isSame = (key: unknown) => b.has(key) && JSON.stringify(a.get(key)) === JSON.stringify(b.get(key));
    return a.size === b.size && [...a.keys()].every(isSame);
  }

  /** Such as "Mar 05, 2025". */
  static convertToDate(value: DateLike): string {
    return Misc.dateWriter()(value);
  }

  /** Writes many dates in that form: it takes longer to prepare than to use a hundred times. */
  static dateWriter(): (value: DateLike) => string {
    const format = new Intl.DateTimeFormat(dateLocale(), DATE);
    return (value) => {
      const date = new Date(value);
      return Number.isNaN(date.getTime()) ? String(date) : format.format(date);
    };
  }

  static convertToDateTime(value: DateLike): string {
    return new Date(value).toLocaleString(dateLocale(), { ...DATE, ...TIME });
  }

  /** Such as "03/05/2025, 17:04:09". */
  static convert(dateText: string): string {
    return new Date(dateText).toLocaleString(dateLocale(), { ...DATE, month: '2-digit', ...TIME });
  }

  /** Whether the date lies ahead, but less than this many calendar days. */
  static withinPeriod(date: DateLike, days: number): boolean {
    const end = new Date();
    end.setDate(end.getDate() + days);
    return new Date() < new Date(date) && new Date(date) < end;
  }

  static delay(ms: number): Promise<void> {
    return new Promise((resolve) => setTimeout(resolve, ms));
  }

  static sleep(ms: number): Promise<void> {
    return Misc.delay(ms);
  }

  static filterUndefined<T>(list: readonly (T | undefined)[]): T[] {
    return list.filter((entry) => entry !== undefined);
  }

  /** Flattens a nested record into dotted keys. Empty objects leave no key. */
  static dotNotate(record: object): Record<string, unknown> {
    const flat: Record<string, unknown> = {};
    const walk = (value: unknown, path: string) => {
      if (typeof value !== 'object' || value === null) flat[path] = value;
      else for (const [key, member] of Object.entries(value)) walk(member, path ? `${path}.${key}` : key);
    };
    walk(record, '');
    return flat;
  }

  static isWin(): boolean {
    return isPlatform('win');
  }

  static isMac(): boolean {
    return isPlatform('mac');
  }

  static isLin(): boolean {
    return isPlatform('linux');
  }
}

/** The window's language, as it is spoken where the user lives. */
function dateLocale(): string {
  const language = dayjs.locale();
  return navigator.languages.find((tag) => tag.split('-', 1)[0] === language) ?? language;
}

const isPlatform = (start: string) => navigator.platform.toLowerCase().startsWith(start);
