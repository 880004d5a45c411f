/** The text of a settings file. Windows PowerShell 5 writes UTF-16, and Windows editors put a byte order mark first. */
export function decodeSettings(bytes: Buffer): string {
  return new TextDecoder(findEncoding(bytes)).decode(bytes);
}

/** JSON begins in ASCII: a zero beside its first character tells UTF-16 where no mark does. */
function findEncoding([first, second]: Buffer): string {
  if (first === 0xff || (first && second === 0)) return 'utf-16le';
  if (first === 0xfe || (first === 0 && second)) return 'utf-16be';
  return 'utf-8';
}
