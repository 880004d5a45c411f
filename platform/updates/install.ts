import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { resolve } from 'node:path';
import { platform } from '../host';

/**
 * Waits for the end of the program, opens the installer, and once that has closed, removes it and starts the program
 * again.
 */
const FOR_MAC =
  'while kill -0 "$1" 2>/dev/null; do sleep 1; done; open -W "$2"; rm -f "$2"; shift 2; exec "$@"';

/** The same. The values come as variables, so that the text needs no quotes. */
const FOR_WINDOWS = [
  'Wait-Process -Id $env:HKW_UPDATE_PID -ErrorAction SilentlyContinue',
  'Start-Process msiexec -Wait -ArgumentList $env:HKW_UPDATE_INSTALLATION',
  'Remove-Item -LiteralPath $env:HKW_UPDATE_FILE',
  'Start-Process -FilePath $env:HKW_UPDATE_PROGRAM -ArgumentList $env:HKW_UPDATE_ENTRY',
].join('; ');

/**
 * PowerShell ends before its first line when Node.js starts it detached, without a console. Otherwise it ends with
 * the program. But what it starts itself has a console and lasts.
 */
const START_LASTING = `Start-Process powershell -WindowStyle Hidden -ArgumentList '-NoProfile -Command ${FOR_WINDOWS}'`;

/** Has the installer run as soon as this program has ended. Fails when that can't be arranged. */
export async function installAfterEnd(installer: string, isSilent: boolean): Promise<void> {
  const [program, entry] = [process.execPath, resolve(process.argv[1] ?? '')];
  const pid = String(process.pid);
  if (platform() === 'win') {
    const variables = {
      HKW_UPDATE_PID: pid,
      HKW_UPDATE_FILE: installer,
      // Without any window, the installer couldn't ask for the rights that it needs.
      HKW_UPDATE_INSTALLATION: `/i "${installer}"${isSilent ? ' /passive' : ''}`,
      HKW_UPDATE_PROGRAM: program,
      HKW_UPDATE_ENTRY: `"${entry}"`,
    };
    const starter = spawn('powershell', ['-NoProfile', '-Command', START_LASTING], {
      env: { ...process.env, ...variables },
      stdio: 'ignore',
      windowsHide: true,
    });
    const [code] = await once(starter, 'exit');
    if (code !== 0) throw new Error(`PowerShell ended with code ${code}`);
    return;
  }
  const child = spawn('sh', ['-c', FOR_MAC, 'sh', pid, installer, program, entry], {
    detached: true,
    stdio: 'ignore',
  });
  await once(child, 'spawn');
  child.unref();
}
