/** The text of a settings file. Windows PowerShell 5 writes UTF-16, and Windows editors put a byte order mark first. */
export function decodeSettings(bytes: Buffer): string {
  const isUtf16 = bytes[0] === 0xff && bytes[1] === 0xfe;
  return bytes.toString(isUtf16 ? 'utf16le' : 'utf8').replace(/^\uFEFF/, '');
}
