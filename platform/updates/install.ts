import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { resolve } from 'node:path';
import { platform } from '../host';

/** Waits for the end of the program, opens the installer, and starts the program again once that has closed. */
const FOR_MAC = 'while kill -0 "$1" 2>/dev/null; do sleep 1; done; open -W "$2"; shift 2; exec "$@"';

/** The same. The values come as variables, for which PowerShell needs no quotes. */
const FOR_WINDOWS = `
Wait-Process -Id $env:HKW_UPDATE_PID -ErrorAction SilentlyContinue
Start-Process msiexec -Wait -ArgumentList ('/i "' + $env:HKW_UPDATE_FILE + '" ' + $env:HKW_UPDATE_OPTIONS)
Start-Process -FilePath $env:HKW_UPDATE_PROGRAM -ArgumentList ('"' + $env:HKW_UPDATE_ENTRY + '"')`;

/** Has the installer run as soon as this program has ended. Fails when that can't be arranged. */
export async function installAfterEnd(installer: string, isSilent: boolean): Promise<void> {
  const [program, entry] = [process.execPath, resolve(process.argv[1] ?? '')];
  const pid = String(process.pid);
  const options = { detached: true, stdio: 'ignore', windowsHide: true } as const;
  const variables = {
    HKW_UPDATE_PID: pid,
    HKW_UPDATE_FILE: installer,
    HKW_UPDATE_OPTIONS: isSilent ? '/qn' : '',
    HKW_UPDATE_PROGRAM: program,
    HKW_UPDATE_ENTRY: entry,
  };
  const child =
    platform() === 'win'
      ? spawn('powershell', ['-NoProfile', '-Command', FOR_WINDOWS], {
          ...options,
          env: { ...process.env, ...variables },
        })
      : spawn('sh', ['-c', FOR_MAC, 'sh', pid, installer, program, entry], options);
  await once(child, 'spawn');
  child.unref();
}
