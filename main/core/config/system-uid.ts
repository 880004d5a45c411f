import { spawnSync } from 'node:child_process';
import type { ModuleLogger } from '../logger';
import { Misc } from '../misc';

/** The whole program waits for the answer. */
const TIMEOUT_MS = 10_000;
const WINDOWS_COMMAND = '(Get-CimInstance -ClassName Win32_ComputerSystemProduct).IdentifyingNumber';

/** A text that identifies this computer; empty when there is none or it can't be read. */
export function readSystemUID(log: ModuleLogger, run = runCommand): string {
  if (!Misc.isWin() && !Misc.isMac()) return '';
  try {
    const output = Misc.isWin()
      ? run('powershell', ['-NoProfile', '-Command', WINDOWS_COMMAND]).trim()
      : hardwareUUID(run('system_profiler', ['SPHardwareDataType']));
    if (output === '') throw new Error('the command printed nothing');
    log.debug('getSystemUID(): obtained');
    return output;
  } catch (error) {
    log.error(`getSystemUID(): error = ${Misc.getErrMsg(error)}`);
    return '';
  }
}

/** The third field of the line "      Hardware UUID: 9A3C..." */
function hardwareUUID(report: string): string {
  const line = report.split('\n').find((text) => text.includes('Hardware UUID'));
  return line?.trim().split(/\s+/)[2] ?? '';
}

function runCommand(program: string, args: string[]): string {
  const { error, status, stdout, stderr } = spawnSync(program, args, {
    encoding: 'utf8',
    windowsHide: true,
    timeout: TIMEOUT_MS,
    killSignal: 'SIGKILL',
  });
  if (error) throw error;
  if (status !== 0) throw new Error(stderr || `exit status ${status}`);
  return stdout;
}
