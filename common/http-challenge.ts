/**
 * Whether Basic stands among the schemes of a challenge, outside its quoted texts. The other schemes exist to keep
 * the password off the line, and Basic sends it readable.
 */
export function offersBasic(challenge: string): boolean {
  return /(?<![^\s,])basic(?![^\s,])/i.test(challenge.replace(/"(?:\\.|[^"\\])*"/g, ''));
}
