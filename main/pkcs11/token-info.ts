import { HandleObject } from '../../platform/cryptoki/handle-object';
import type { CkVersion, Cryptoki, Handle } from '../../platform/cryptoki/types';
import { Logger } from '../core/logger';
import { compareFields, VERSION_FIELDS } from './snapshot';

const log = Logger.getLogger('TokenInfo');

/** The flags of a token that the program tests. */
export enum TokenFlag {
  UNKNOWN = 0,
  LOGIN_REQUIRED = 4,
  CLOCK_ON_TOKEN = 64,
}

/** Libraries report a size they don't know as the largest number there is. */
const MAX_MEMORY_BYTES = 10 * 1024 * 1024;
/** YubiKey libraries report more, but a PIV PIN has at most eight characters. */
const YUBIKEY_MAX_PIN_LEN = 8;

const COMPARED_FIELDS = [
  ...VERSION_FIELDS,
  'flags',
  'freePrivateMemory',
  'freePublicMemory',
  'label',
  'manufacturerID',
  'maxPinLen',
  'minPinLen',
  'model',
  'serialNumber',
  'totalPrivateMemory',
  'totalPublicMemory',
];

/** What the token in a slot says of itself, as it was at the last `update`. */
export class TokenInfo extends HandleObject {
  label = '';
  manufacturerID = '';
  model = '';
  serialNumber = '';
  /** Every bit that the token reports; `TokenFlag` names some. */
  flags: number = TokenFlag.UNKNOWN;
  maxSessionCount = 0;
  sessionCount = 0;
  maxRwSessionCount = 0;
  rwSessionCount = 0;
  maxPinLen = 0;
  minPinLen = 0;
  totalPublicMemory = 0;
  freePublicMemory = 0;
  totalPrivateMemory = 0;
  freePrivateMemory = 0;
  hardwareVersion: CkVersion = { major: 0, minor: 0 };
  firmwareVersion: CkVersion = { major: 0, minor: 0 };
  /** Null for a token without a clock. */
  utcTime: Date | null = null;

  constructor(slotHandle: Handle, lib: Cryptoki) {
    super(slotHandle, lib);
    this.getInfo();
  }

  getInfo(): void {
    log.debug('getInfo():ENTER');
    const info = this.lib.C_GetTokenInfo(this.handle);
    if (info) {
      log.debug(`getInfo():info = ${JSON.stringify(info)}`);
      const hasClock = (info.flags & TokenFlag.CLOCK_ON_TOKEN) !== 0;
      Object.assign(this, info, {
        label: info.label.trim() || 'Unknown',
        totalPublicMemory: Math.min(info.totalPublicMemory, MAX_MEMORY_BYTES),
        freePublicMemory: Math.min(info.freePublicMemory, MAX_MEMORY_BYTES),
        totalPrivateMemory: Math.min(info.totalPrivateMemory, MAX_MEMORY_BYTES),
        freePrivateMemory: Math.min(info.freePrivateMemory, MAX_MEMORY_BYTES),
        maxPinLen: info.label.includes('YubiKey') ? YUBIKEY_MAX_PIN_LEN : info.maxPinLen,
        utcTime: hasClock ? parseUtcTime(info.utcTime) : null,
      });
    }
    log.debug('getInfo():LEAVE');
  }

  update(): void {
    this.getInfo();
  }

  /** Sessions that open and close, and the clock, don't count as a change. */
  compare(other: TokenInfo): boolean {
    return compareFields(this, other, COMPARED_FIELDS, log);
  }
}

/** YYYYMMDDhhmmss and two reserved characters. */
function parseUtcTime(text: string): Date | null {
  const match = /^(\d{4})(\d\d)(\d\d)(\d\d)(\d\d)(\d\d)/.exec(text);
  if (!match) return null;
  const [, year, month, day, hour, minute, second] = match;
  return new Date(`${year}-${month}-${day}T${hour}:${minute}:${second}Z`);
}
