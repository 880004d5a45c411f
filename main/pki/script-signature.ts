import { Misc } from '../core/misc';

const BEGIN = '# SIG # Begin signature block';
const END = '# SIG # End signature block';

/** The DER in the signature block of a PowerShell script, given as base64 of its file; null without a block. */
export function extractCmsFromPs1(datab64: string): Uint8Array<ArrayBuffer> | null {
  const script = Buffer.from(Misc.base64ToUint8Array(datab64)).toString('utf8');
  const begin = script.indexOf(BEGIN);
  const end = script.indexOf(END);
  if (begin < 0 || end < begin) return null;
  const lines = script.slice(begin + BEGIN.length, end).split('\n');
  return Misc.base64ToUint8Array(lines.map((line) => line.replace(/^#\s?/, '').trim()).join(''));
}
