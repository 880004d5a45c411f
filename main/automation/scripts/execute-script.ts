import type { ScriptInfo } from '../../../common/cert-profile';
import type { PostActionOutcome } from '../../../common/post-action';
import type { ProcessOptions } from '../../core/run-process';
import { shellExec } from '../../core/shell-exec';
import { t } from '../../locales';

const ERROR_MESSAGE_TIMEOUT_MS = 10_000;
/** The text is kept with the failed run, and shown to the user. */
const LONGEST_ERROR = 2_000;

/** Scripts go on after an error of this kind, and many then end with exit code 0. */
const CRITICAL_ERRORS: Record<string, RegExp> = {
  ps1: /CategoryInfo|FullyQualifiedErrorId/,
  sh: /command not found/i,
  bash: /command not found/i,
  bat: /is not recognized as an internal or external command/i,
};

/** Runs a script whose signature has been verified. `locale` is the language for its error messages. */
export async function executeScript(
  path: string,
  { id, extension, platform, args = [] }: ScriptInfo,
  options: ProcessOptions,
  locale: string,
): Promise<PostActionOutcome> {
  const {
    success,
    code = -1,
    signal,
    stdout,
    error: stderr,
  } = await shellExec.runScript(path, { args, options });
  const outcome = { success: false, error: '', id, exitCode: -1, stdout, stderr };
  const kind = extension.toLowerCase();
  if (success && CRITICAL_ERRORS[kind]?.test(stderr)) {
    outcome.error = "Script executed with exitCode 0, but script's stderr contains critical errors";
    return outcome;
  }
  if (success) return { ...outcome, success, exitCode: 0 };
  if (signal === 'SIGTERM') return { ...outcome, error: t('error.postscript.script-execution-terminated') };
  const error = stderr || t('error.postscript.unknown-error');
  const isPowerShell = kind === 'ps1' && platform.toLowerCase() === 'win';
  const readable = isPowerShell ? error.split('\r\n', 1)[0] : await askForMessage(path, code, locale);
  return { ...outcome, exitCode: code, error: (readable || error).slice(0, LONGEST_ERROR) };
}

/** A script may say in the user's language what one of its exit codes means. */
async function askForMessage(path: string, code: number, locale: string): Promise<string> {
  const { success, stdout } = await shellExec.runScript(path, {
    args: ['getErrorMsg', String(code), locale],
    options: { timeout: ERROR_MESSAGE_TIMEOUT_MS },
  });
  return success ? stdout : '';
}
