import { existsSync, readFileSync, rmSync } from 'node:fs';
import { basename, join } from 'node:path';
import type { TokenPinStatus } from '../../../common/token-results';
import { TOKEN_DIR } from '../../core/context-utils';
import { Logger } from '../../core/logger';
import type { BaseToken } from '../base-token';

const log = Logger.getLogger('HVLToken');

/** So many days after an upgrade of the key store its PINs must have been changed. */
export const TOKEN_BLOCK_GRACE_PERIOD_DAYS = 30;
const DAY_MS = 86_400_000;

/**
 * The file that the key store's components leave behind when they upgraded the key store: its PINs must be
 * changed while it is there. Nothing when there is none.
 */
export function findPinStatusFile(label: string): string | undefined {
  const name = `HVL-${label.replaceAll(' ', '-')}.txt`;
  // Whoever initialises a token chooses its label, and this file gets deleted.
  if (basename(name) !== name) return undefined;
  const file = join(TOKEN_DIR, name);
  return existsSync(file) ? file : undefined;
}

/** The PINs were changed, or the token was replaced. */
export function removePinStatusFile(label: string): void {
  const file = findPinStatusFile(label);
  if (file) rmSync(file, { force: true });
}

export function readPinStatus({ status: tokenStatus, label }: BaseToken): TokenPinStatus {
  const status = {
    isChangePinRequired: false,
    isTokenPinBlock: false,
    remainingDays: TOKEN_BLOCK_GRACE_PERIOD_DAYS,
  };
  if (tokenStatus === 'UNINITIALIZED') {
    log.debug('getTokenPinStatus(): Token is uninitialized. Skipping check.');
    return status;
  }
  const file = findPinStatusFile(label);
  if (!file) return status;
  status.isChangePinRequired = true;
  try {
    const lines = readFileSync(file, 'utf8').trim().split(/\r?\n/);
    const line = lines.find((each) => each.startsWith('Date:'));
    if (line === undefined) {
      log.warn("getTokenPinStatus(): No valid 'Date:' line found in file.");
      return status;
    }
    const daysSince = (Date.now() - parseDay(line.slice('Date:'.length).trim())) / DAY_MS;
    status.remainingDays = Math.max(0, Math.ceil(TOKEN_BLOCK_GRACE_PERIOD_DAYS - daysSince));
    status.isTokenPinBlock = daysSince > TOKEN_BLOCK_GRACE_PERIOD_DAYS;
  } catch (error) {
    // A file that can't be read locks nobody out.
    log.error(`getTokenPinStatus(): Failed to read or parse token file date. ${error}`);
  }
  return status;
}

/** Midnight UTC of a day written as YYYY-MM-DD. */
function parseDay(text: string): number {
  const time = /^\d{4}-\d\d-\d\d$/.test(text) ? Date.parse(text) : Number.NaN;
  // Date.parse moves 30 February into March.
  if (Number.isNaN(time) || !new Date(time).toISOString().startsWith(text)) {
    throw new Error(`Invalid date format in file: ${text}`);
  }
  return time;
}
