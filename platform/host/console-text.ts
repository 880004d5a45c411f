import { StringDecoder } from 'node:string_decoder';
import koffi from 'koffi';

/** The code page that consoles have in the language of Windows. */
const CP_OEMCP = 1;

type Convert = (
  page: number,
  flags: number,
  bytes: Buffer,
  length: number,
  text: Buffer | null,
  size: number,
) => number;
let convert: Convert | undefined;

/**
 * What a program has printed, less a letter that is cut off at the end. On Windows many keep to the console's own code
 * page, whatever they are asked for.
 */
export function decodeOutput(bytes: Buffer): string {
  if (process.platform !== 'win32') return new StringDecoder('utf8').write(bytes);
  try {
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes, { stream: true });
  } catch {
    convert ??= koffi
      .load('kernel32.dll')
      .func(
        'int MultiByteToWideChar(uint32_t page, uint32_t flags, const void *bytes, int length, void *text, int size)',
      ) as Convert;
    const text = Buffer.alloc(2 * bytes.length);
    const length = convert(CP_OEMCP, 0, bytes, bytes.length, text, bytes.length);
    return text.toString('utf16le', 0, 2 * length);
  }
}
