import type { CmdResponse } from '../../core/run-process';
import type { ShellType } from '../../core/shell-command';
import { ShellExec } from '../../core/shell-exec';

/** A command that hangs would hold up every other command of the program. */
const TIME_LIMIT_MS = 120_000;

/** Asks the operating system. `args` reach the command as they are. */
export function query(command: string, shellType: ShellType, args: string[] = []): Promise<CmdResponse> {
  const options = { timeout: TIME_LIMIT_MS };
  return ShellExec.getInstance().runCmd(command, { shellType, args, options });
}

/** The same, framed for the report with whatever came of it. */
export async function queryForReport(
  command: string,
  shellType: ShellType,
  args: string[] = [],
): Promise<string> {
  const shown = [command, ...args.map((word) => `"${word}"`)].join(' ');
  return ShellExec.getInstance().decorateShellOutput(shown, await query(command, shellType, args));
}
