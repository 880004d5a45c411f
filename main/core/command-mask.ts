/** Keeps PINs and passwords of command lines out of logs and reports. */

const MASK = '***';

// The value may be quoted as a whole or in parts, and a quote that never closes takes the rest with it.
const SECRET_OPTION =
  /(--pin +|--proxyPassword +|--so-pin=|--pin=|--bkpswd=)(?:"(?:\\.|[^"])*(?:"|$)|'[^']*(?:'|$)|\\.|[^ "'])*/gs;

const VALUE_FOLLOWS = ['--pin', '--proxyPassword'];

/** The command with the values of the known secret options replaced. */
export function maskCommand(command: string): string {
  return command.replace(SECRET_OPTION, `$1${MASK}`);
}

/** The text without the given secrets, wherever they stand. */
export function maskSecrets(text: string, secrets: readonly string[]): string {
  // Longest first: one secret may be part of another.
  const known = secrets.filter((secret) => secret !== '').sort((a, b) => b.length - a.length);
  return known.reduce((masked, secret) => masked.replaceAll(secret, MASK), text);
}

/** The values of the known secret options: a command may repeat them in what it prints. */
export function secretArguments(args: readonly string[]): string[] {
  return args.flatMap((word, at) => {
    if (VALUE_FOLLOWS.includes(args[at - 1] ?? '')) return word;
    return /^--(?:so-pin|pin|bkpswd)=(.*)$/s.exec(word)?.[1] ?? [];
  });
}
