/** How words and commands are written so that a shell takes them exactly as they are. */

export type ShellType = 'cmd' | 'powershell' | 'sh' | 'bash';

// Both switch the console to UTF-8 and make it so wide that no line of the output is wrapped.
const CMD_PREAMBLE = 'chcp 65001 > nul && mode con:cols=9999 lines=9999 && ';
// PowerShell refuses to where a company limits its language: the command works without it too.
const POWERSHELL_PREAMBLE =
  'try { $OutputEncoding = [Console]::OutputEncoding = [System.Text.Encoding]::UTF8; ' +
  '$Host.UI.RawUI.BufferSize = New-Object Management.Automation.Host.Size(9999, 9999) } catch {}; ';
/**
 * Of itself PowerShell ends with 1 for each other exit code of a script. The variable alone wouldn't do: it may come
 * from a program that failed in the middle of a script which ended well.
 */
const POWERSHELL_SCRIPT_END = '; if (-not $?) { if ($LASTEXITCODE) { exit $LASTEXITCODE }; exit 1 }';

function quoteForPosix(word: string): string {
  return `'${word.replaceAll("'", "'\\''")}'`;
}

/** PowerShell ends a literal at any of the typographic single quotes too. */
function quoteForPowerShell(word: string): string {
  return `'${word.replace(/['\u2018-\u201b]/g, '$&$&')}'`;
}

/**
 * Everything stays between double quotes, also where the word holds some, so that "&", "|" and their like
 * never act. A percent sign would still start a variable: the empty substring of `cd` behind it prevents that.
 * A plain word goes without: a script finds the quotes in "%1", and compares it with the bare word.
 */
function quoteForCmd(word: string): string {
  if (/^[\w.-]+$/.test(word)) return word;
  return `"${escapeDoubleQuotes(word, '""').replaceAll('%', '%%cd:~,%')}"`;
}

export function quoteWord(shellType: ShellType, word: string): string {
  switch (shellType) {
    case 'cmd':
      return quoteForCmd(word);
    case 'powershell':
      return quoteForPowerShell(word);
    case 'sh':
    case 'bash':
      return quoteForPosix(word);
  }
}

/** The command that starts a script file. Its path is one word, whatever characters it holds. */
export function scriptCommand(shellType: ShellType, path: string): string {
  return (shellType === 'powershell' ? '& ' : '') + quoteWord(shellType, path);
}

/** What follows the arguments of a script, so that its exit code becomes that of the shell. */
export function scriptEnd(shellType: ShellType): string {
  return shellType === 'powershell' ? POWERSHELL_SCRIPT_END : '';
}

/** The command line that starts the named shell and has it run the command with its arguments. */
export function wrapCommand(
  shellType: ShellType,
  cmd: string,
  args: readonly string[] = [],
  end = '',
): string {
  const body = `${cmd} ${args.map((word) => quoteWord(shellType, word)).join(' ')}${end}`;
  switch (shellType) {
    case 'cmd':
      // The interpreter takes off the first and the last quote of the line and leaves those between alone.
      return `cmd /D /C "${CMD_PREAMBLE}${body}"`;
    case 'powershell':
      return `powershell -NoProfile -ExecutionPolicy RemoteSigned -Command "${POWERSHELL_PREAMBLE}${escapeDoubleQuotes(body)}"`;
    case 'sh':
    case 'bash':
      return `${shellType} -c ${quoteForPosix(body)}`;
    default:
      throw new Error(`Unsupported shell type: ${shellType satisfies never}`);
  }
}

/** As programs on Windows split their command line: each backslash before a quote needs another one. */
function escapeDoubleQuotes(text: string, escaped = '\\"'): string {
  return text.replace(
    /(\\*)("|$)/g,
    (_, slashes: string, quote: string) => slashes + slashes + (quote && escaped),
  );
}
