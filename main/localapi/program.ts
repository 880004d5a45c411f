import type { Question } from '../../common/question';

/** What the commands and the local API need of the program around them. */
export interface Program {
  readonly version: string;
  /** Whether its managers run. */
  readonly activated: boolean;
  reloadDashboard(): Promise<void>;
  /** Whether the user allows it. Asks no longer than somebody waits for the answer. */
  askUser(question: Question, gone?: AbortSignal): Promise<boolean>;
}

export let program: Program;

/** Called once at start, before the first command. */
export function connectProgram(around: Program): void {
  program = around;
}

/** What the local API tells everybody. */
export function describeProgram() {
  const status = program.activated ? 'up' : 'down';
  return { success: true, status, clientVersion: program.version };
}
