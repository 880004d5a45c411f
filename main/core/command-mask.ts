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

/** The arguments, with the values of the known secret options and the given secrets replaced. */
export function maskArguments(args: readonly string[], secrets: readonly string[]): string[] {
  return args.map((word, at) => {
    if (VALUE_FOLLOWS.includes(args[at - 1] ?? '')) return MASK;
    const option = /^(--so-pin=|--pin=|--bkpswd=)/.exec(word);
    return option ? option[1] + MASK : maskSecrets(word, secrets);
  });
}
