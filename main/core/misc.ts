import { createHash } from 'node:crypto';
import { setTimeout as delay } from 'node:timers/promises';
import { appPaths, isDevelopment, platform } from '../../platform/host';
import { t } from '../locales';

export type Bytes = ArrayBuffer | ArrayBufferView;

const HASHES = ['sha1', 'sha256', 'sha384', 'sha512'];

/** Codes of PKCS#11 and of the system with a text of their own; the first one found in a message wins. */
const CODE_TEXTS = [
  ['CKR_PIN_INVALID', 'error.ckr.pin-invalid'],
  ['CKR_PIN_INCORRECT', 'error.ckr.pin-incorrect'],
  ['CKR_PIN_LEN_RANGE', 'error.ckr.pin-len-range'],
  ['CKR_PIN_EXPIRED', 'error.ckr.pin-expired'],
  ['CKR_PIN_LOCKED', 'error.ckr.pin-locked'],
  // Whatever cut a reset off, the next one brings it to its end.
  ['CKR_USER_PIN_NOT_INITIALIZED', 'error.ckr.pin-missing'],
  // So Yubico's library says that the PIN doesn't open the management key. From other calls it means something else.
  ['CKR_USER_TYPE_INVALID raised by C_GenerateKeyPair', 'error.ckr.management-key-unprotected'],
  ['CKR_USER_TYPE_INVALID raised by C_CreateObject', 'error.ckr.management-key-unprotected'],
  ['CKR_USER_TYPE_INVALID raised by C_DestroyObject', 'error.ckr.management-key-unprotected'],
  ['CKR_KEY_SIZE_RANGE', 'error.ckr.key-size-range'],
  ['CKR_ATTRIBUTE_VALUE_INVALID', 'error.ckr.attr-val-invalid'],
  ['CKR_FUNCTION_FAILED', 'error.ckr.func-failed'],
  ['CKR_GENERAL_ERROR', 'error.ckr.func-failed'],
  ['CKR_DEVICE_ERROR', 'error.ckr.device-error'],
  ['CKR_DEVICE_MEMORY', 'error.ckr.device-memory'],
  ['CKR_DEVICE_REMOVED', 'error.ckr.device-removed'],
  ['CKR_TOKEN_NOT_PRESENT', 'error.ckr.device-removed'],
  // A library ends the sessions of a token that is pulled out.
  ['CKR_SESSION_HANDLE_INVALID', 'error.ckr.device-removed'],
  ['CKR_SESSION_CLOSED', 'error.ckr.device-removed'],
  ['CKR_ATTRIBUTE_SENSITIVE', 'error.ckr.attr-sensitive'],
  ['ENOSPC', 'error.disk-full'],
] as const;

/** The quote and the rest of a string in JSON, and in a JSON text that is itself a string there. */
const JSON_STRINGS = [
  { quote: '"', rest: String.raw`[^"\\]*(?:\\.[^"\\]*)*` },
  { quote: String.raw`\\"`, rest: String.raw`[^"\\]*(?:\\\\(?:\\.|[^\\])[^"\\]*)*` },
];

/** Conversions, digests, masking for logs, platform tests and the text of a caught error. */
export class Misc {
  static arrayBufferToString(bytes: Bytes): string {
    return view(bytes).toString('hex');
  }

  static uint8ArrayToHexString(bytes: Uint8Array): string {
    return view(bytes).toString('hex');
  }

  static toHexString(text: string, encoding: BufferEncoding = 'utf-8'): string {
    return Buffer.from(text, encoding).toString('hex');
  }

  /** A final unpaired digit is ignored. */
  static hexToBase64(hex: string): string {
    if (!/^[0-9a-f]+$/i.test(hex)) throw new Error('Invalid hexadecimal input');
    return Buffer.from(hex, 'hex').toString('base64');
  }

  static arrayBufferToBase64(bytes: Bytes): string {
    return view(bytes).toString('base64');
  }

  static arrayBufferToSafeBase64(bytes: Bytes): string {
    return view(bytes).toString('base64url');
  }

  /**
   * The forgiving-base64 decode of the WHATWG Infra Standard, for both alphabets: blanks are dropped and
   * padding may be absent, anything else that isn't base64 throws (`Buffer.from` would skip it silently).
   */
  static base64ToUint8Array(base64: string): Uint8Array<ArrayBuffer> {
    const text = base64
      .replace(/[\t\n\f\r ]+/g, '')
      .replaceAll('-', '+')
      .replaceAll('_', '/');
    const digits = text.length % 4 === 0 ? text.replace(/={1,2}$/, '') : text;
    if (digits.length % 4 === 1 || /[^A-Za-z0-9+/]/.test(digits)) throw new Error('Invalid base64 input');
    return new Uint8Array(Buffer.from(digits, 'base64'));
  }

  static base64ToArrayBuffer(base64: string): ArrayBuffer {
    return Misc.base64ToUint8Array(base64).buffer;
  }

  static base64ToHexString(base64: string): string {
    return Misc.uint8ArrayToHexString(Misc.base64ToUint8Array(base64));
  }

  /** Strict: the standard alphabet with its padding, no blanks, no stray bits behind the last byte. */
  static isValidBase64(text: string | null | undefined): boolean {
    if (!text || text.length % 4 !== 0 || !/^[A-Za-z0-9+/]+={0,2}$/.test(text)) return false;
    return Buffer.from(text, 'base64').toString('base64') === text;
  }

  /** One byte for each UTF-16 code unit, its low eight bits: not UTF-8. */
  static stringToArrayBuffer(text: string): ArrayBuffer {
    return new Uint8Array(Buffer.from(text, 'latin1')).buffer;
  }

  static concatArrayBuffer(a: Bytes, b: Bytes): ArrayBuffer {
    return Misc.concatUint8Array(view(a), view(b)).buffer;
  }

  static concatUint8Array(a: Uint8Array, b: Uint8Array): Uint8Array<ArrayBuffer> {
    const joined = new Uint8Array(a.length + b.length);
    joined.set(a);
    joined.set(b, a.length);
    return joined;
  }

  static isAscii(bytes: Bytes): boolean {
    return view(bytes).every((byte) => byte <= 127);
  }

  /** Whether the value, or the JSON text that it is, stands for an object or an array. */
  static isJson(value: unknown): boolean {
    const text = typeof value === 'string' ? value : jsonText(value);
    const parsed = text === undefined ? undefined : parsedJson(text);
    return typeof parsed === 'object' && parsed !== null;
  }

  /** The text of a request or response body for log lines. */
  static stringifyBody(body: unknown): string {
    if (body === null || body === undefined) return '{}';
    if (typeof body === 'string') {
      const parsed = parsedJson(body);
      return parsed === undefined ? body : JSON.stringify(parsed);
    }
    if (body instanceof ArrayBuffer || ArrayBuffer.isView(body)) return JSON.stringify(view(body));
    return jsonText(body) ?? String(body);
  }

  static calcHash(type: string, content: string | Uint8Array, encoding: BufferEncoding = 'utf-8'): string {
    if (!HASHES.includes(type)) {
      throw new Error('Unsupported hash type, supported values are sha1, sha256, sha384, or sha512');
    }
    const bytes = typeof content === 'string' ? Buffer.from(content, encoding) : content;
    return createHash(type).update(bytes).digest('hex');
  }

  static calcSHA256(content: string | Uint8Array): Buffer {
    return createHash('sha256').update(content).digest();
  }

  static toMaskedString(text: string | null | undefined): string {
    return '*'.repeat(text?.length ?? 0);
  }

  /** The JSON text with the string values of the named members hidden, wherever they stand. It may break off in one. */
  static maskJson(value: unknown, ...names: string[]): string {
    const text = typeof value === 'string' ? value : (jsonText(value) ?? String(value));
    return JSON_STRINGS.reduce((masked, { quote, rest }) => {
      const name = `${quote}(?:${names.join('|')})${quote}`;
      return masked.replace(
        new RegExp(`(${name})\\s*:\\s*(${quote})${rest}(?:${quote}|\\\\?$)`, 'g'),
        '$1:$2****$2',
      );
    }, text);
  }

  static isWin(): boolean {
    return platform() === 'win';
  }

  static isMac(): boolean {
    return platform() === 'mac';
  }

  static isLin(): boolean {
    return platform() === 'lin';
  }

  /** Web developers have NODE_ENV set for all that they start, and an installed program isn't what they develop. */
  static isDev(): boolean {
    return !appPaths.isPackaged && isDevelopment();
  }

  static isDebug(): boolean {
    return Misc.isDev() || process.env.DEBUG_PROD === 'true';
  }

  static async sleep(milliseconds: number): Promise<void> {
    await delay(milliseconds);
  }

  /** Now, in the user's own notation. */
  static now(): string {
    return new Date().toLocaleString(undefined, {
      day: '2-digit',
      month: '2-digit',
      year: 'numeric',
      hour: '2-digit',
      minute: '2-digit',
      second: '2-digit',
      hourCycle: 'h23',
    });
  }

  /** Now, by a format such as "yyyy-MM-dd hh:mm:ss". One letter gives no leading zero. */
  static date(format: string): string {
    const now = new Date();
    const values: Record<string, number> = {
      M: now.getMonth() + 1,
      d: now.getDate(),
      h: now.getHours(),
      m: now.getMinutes(),
      s: now.getSeconds(),
    };
    return format.replace(/M+|d+|h+|m+|s+|y+/g, (run) => {
      const value = values[run[0]!];
      if (value === undefined) return String(now.getFullYear()).slice(-run.length);
      return run.length === 1 ? String(value) : String(value).padStart(2, '0');
    });
  }

  /** Part of the key of stored proxy passwords: another choice of variables would make them unreadable. */
  static getSystemUserNames(): string {
    return (Misc.isMac() ? process.env.USERNAME : process.env.USER) ?? '';
  }

  /** The text of anything caught, never empty. Never throws. */
  static getErrMsg(error: unknown): string {
    let text = '';
    if (error instanceof Error) text = error.message || String(error);
    else if (typeof error === 'string') text = error;
    text ||= jsonText(error) ?? 'Unknown error';
    const known = CODE_TEXTS.find(([name]) => text.includes(name));
    return known ? t(known[1]) : text;
  }
}

function view(bytes: Bytes): Buffer {
  return ArrayBuffer.isView(bytes)
    ? Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength)
    : Buffer.from(bytes);
}

/** Nothing for a value without a JSON form. */
function jsonText(value: unknown): string | undefined {
  try {
    return JSON.stringify(value);
  } catch {
    return undefined;
  }
}

/** Nothing for a text that isn't JSON. */
function parsedJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
