import { Misc } from '../core/misc';
import { decodePEM } from './pem';

/**
 * The DER of the certificates in a file, given as base64 of its bytes: a PEM text, the base64 of one DER certificate
 * as text, or one DER certificate.
 */
export function splitX509File(datab64: string): Uint8Array<ArrayBuffer>[] {
  const file = Misc.base64ToUint8Array(datab64);
  // Other programs write names around the blocks of a PEM text, in any encoding. DER starts with a SEQUENCE.
  if (file[0] === 0x30 && !Misc.isAscii(file)) return [file];
  const text = Buffer.from(file).toString('latin1');
  if (text.includes('----BEGIN CERTIFICATE-----')) return decodePEM(text, 'CERTIFICATE');
  return [Misc.base64ToUint8Array(text)];
}
