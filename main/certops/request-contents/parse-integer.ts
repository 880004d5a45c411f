/** Takes every whole number that the enrollment form takes, such as " 12 ", "0x1F" and "1e3". */
export function parseInteger(text: string): bigint {
  const number = text.trim() === '' ? Number.NaN : Number(text);
  if (!Number.isInteger(number)) throw new Error(`Invalid INTEGER value: ${text}`);
  // Beyond 2^53 only the digits themselves are exact.
  return BigInt(Number.isSafeInteger(number) ? number : text);
}
