/** What the commands need of the program around them. */
export interface Program {
  readonly version: string;
  reloadDashboard(): Promise<void>;
}

export let program: Program;

/** Called once at start, before the first command. */
export function connectProgram(around: Program): void {
  program = around;
}
