import { Misc } from '../core/misc';

/** Framing and unframing of PEM text. */

const ARMOUR_LABELS = [
  'CERTIFICATE REQUEST',
  'ENCRYPTED PRIVATE KEY',
  'PRIVATE KEY',
  'EC PRIVATE KEY',
  'PUBLIC KEY',
  'CERTIFICATE',
  'PKCS7',
];
const LINE_LENGTH = 64;

/** The bytes of every block whose label matches the pattern `tag`, in the order of the text. */
export function decodePEM(pem: string, tag = '[A-Z0-9 ]+'): Uint8Array<ArrayBuffer>[] {
  const block = new RegExp(`-----BEGIN (?:${tag})-----([A-Za-z0-9+/=\\r\\n]+)-----END (?:${tag})-----`, 'g');
  return Array.from(pem.matchAll(block), ([, body]) => Misc.base64ToUint8Array(body!.replace(/[\r\n]/g, '')));
}

/** The base64 body of a PEM text. Only the first block of each kind loses its header and footer. */
export function removeHeader(text: string): string;
export function removeHeader(text: string | undefined): string | undefined;
export function removeHeader(text: string | undefined): string | undefined {
  if (!text) return text;
  let body = text;
  for (const label of ARMOUR_LABELS) {
    body = body.replace(`-----BEGIN ${label}-----`, '').replace(`-----END ${label}-----`, '');
  }
  return body.replace(/[ \r\n]/g, '');
}

/** Breaks a text into lines of 64 characters. */
export function fmt2pem(text: string): string {
  const lines: string[] = [];
  for (let start = 0; start < text.length; start += LINE_LENGTH) {
    lines.push(text.slice(start, start + LINE_LENGTH));
  }
  return lines.join('\r\n');
}

function frame(label: string, base64: string): string {
  return `-----BEGIN ${label}-----\r\n${fmt2pem(base64)}\r\n-----END ${label}-----\r\n`;
}

/** PEM text of a certificate from the base64 of its DER. */
export function toPem(base64: string): string {
  return frame('CERTIFICATE', base64);
}

/** PEM text of a certificate request from the base64 of its DER. */
export function csr2pem(base64: string): string {
  return frame('CERTIFICATE REQUEST', base64);
}

export function pemToDer(pem: string): Uint8Array<ArrayBuffer> {
  const body = pem.replace(/-----BEGIN [^-]*-----/, '').replace(/-----END [^-]*-----/, '');
  return Misc.base64ToUint8Array(body.replace(/\s/g, ''));
}
