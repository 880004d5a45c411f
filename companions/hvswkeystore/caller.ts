/** A variable with the process id of the program that runs the utility. Nobody sets it at a shell. */
const CALLER = 'HVSWKEYSTORE_CALLER';

/**
 * Comes right before the utility changes a file. A program that was killed may run again by now, and has put back what
 * it found half done: nothing may happen on its behalf any more.
 */
export function assertCallerRuns(): void {
  const caller = Number(process.env[CALLER]);
  if (caller && !isRunning(caller)) throw new Error('The program that wanted this has ended');
}

function isRunning(caller: number): boolean {
  // Elsewhere an orphan gets another parent at once, while its old one may still be listed.
  if (process.platform !== 'win32') return process.ppid === caller;
  try {
    return process.kill(caller, 0);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== 'ESRCH';
  }
}
