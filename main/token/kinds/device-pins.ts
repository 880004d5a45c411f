import { hkdfSync } from 'node:crypto';
import {
  DEVICE_TOKEN_PHRASE,
  DEVICE_TOKEN_SO_LABEL,
  DEVICE_TOKEN_USER_LABEL,
} from '../../core/build-settings';
import { Misc } from '../../core/misc';

/** Nobody types the PINs of the device token: both follow from its serial number. */

const PIN_BYTES = 16;

export function deriveSoPin(serialNumber: string): string {
  return derivePin(serialNumber, DEVICE_TOKEN_SO_LABEL);
}

export function deriveUserPin(serialNumber: string): string {
  return derivePin(serialNumber, DEVICE_TOKEN_USER_LABEL);
}

function derivePin(serialNumber: string, label: string): string {
  const digest = Misc.calcSHA256(serialNumber.trimEnd());
  const material = Buffer.concat([Buffer.from(DEVICE_TOKEN_PHRASE), digest]);
  return Buffer.from(hkdfSync('sha256', material, digest, label, PIN_BYTES)).toString('hex');
}
