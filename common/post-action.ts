import type { ScriptInfo } from './cert-profile';
import type { RequestOptions } from './commands/command';
import type { Result } from './result';

/** What runs for a certificate once it has been issued: a script, or an action that the program brings along. */
export interface PostActionParameter {
  actionConfig: ScriptInfo;
  options?: PostActionOptions;
}

export interface PostActionOptions extends RequestOptions {
  /** Milliseconds; replaces the configured limit. */
  timeout?: number;
  [other: string]: unknown;
}

export interface PostActionOutcome extends Result {
  /** That of the `ScriptInfo`. */
  id: string;
  /** -1 when nothing ran. */
  exitCode: number;
  stdout: string;
  stderr: string;
}

/** A run that failed, kept so that the user can repeat it. */
export interface PostActionRun {
  id: string;
  tokenId: string;
  /** As it was when the script ran. */
  certId: string;
  certSpkiHash: string;
  scriptInfo: ScriptInfo;
  options?: PostActionOptions;
  lastSeenError: string;
}
