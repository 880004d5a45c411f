import childProcess, { type ExecSyncOptions } from 'node:child_process';

/**
 * For each tool that isn't hidden, Windows opens a console on the screen. The library that steers the browser ends it
 * by such a tool, and has no option for that.
 */
export function hideTools(): void {
  const { execSync } = childProcess;
  childProcess.execSync = ((command: string, options?: ExecSyncOptions) =>
    execSync(command, { windowsHide: true, ...options })) as typeof execSync;
}
