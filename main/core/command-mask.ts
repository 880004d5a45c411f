import { SECRET_FRAGMENT } from './secret-names';

/** Keeps PINs and passwords of command lines out of logs and reports. */

const MASK = '***';

const SECRET_OPTION = String.raw`(?<![\w-])--[\w-]*${SECRET_FRAGMENT}[\w-]*`;

// The value may be quoted as a whole or in parts, and a quote that never closes takes the rest with it.
const OPTION_WITH_VALUE = new RegExp(
  String.raw`(${SECRET_OPTION}(?:=| +))(?:"(?:\\.|[^"])*(?:"|$)|'[^']*(?:'|$)|\\.|[^ "'])*`,
  'gs',
);
/** A line made for a shell quotes its words twice over, so that nothing tells where the value ends: the rest goes. */
const QUOTED_OPTION = new RegExp(String.raw`(["']${SECRET_OPTION}(?=["'\\=])).*`, 's');
const VALUE_FOLLOWS = new RegExp(`^${SECRET_OPTION}$`);
const VALUE_INSIDE = new RegExp(`^${SECRET_OPTION}=(.*)$`, 's');

/** The command with the values of the secret options replaced. */
export function maskCommand(command: string): string {
  return command.replace(QUOTED_OPTION, `$1 ${MASK}`).replace(OPTION_WITH_VALUE, `$1${MASK}`);
}

/** The text without the given secrets, wherever they stand. */
export function maskSecrets(text: string, secrets: readonly string[]): string {
  // Longest first: one secret may be part of another.
  const known = secrets.filter((secret) => secret !== '').sort((a, b) => b.length - a.length);
  return known.reduce((masked, secret) => masked.replaceAll(secret, MASK), text);
}

/** The values of the secret options: a command may repeat them in what it prints. */
export function secretArguments(args: readonly string[]): string[] {
  return args.flatMap((word, at) => {
    if (VALUE_FOLLOWS.test(args[at - 1] ?? '')) return word;
    return VALUE_INSIDE.exec(word)?.[1] ?? [];
  });
}
