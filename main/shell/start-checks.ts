import type { TextKey } from '../../common/text-key';
import { desktop } from '../../platform/desktop';
import { Logger } from '../core/logger';
import { Misc } from '../core/misc';
import { ShellExec } from '../core/shell-exec';
import { APIDispatcher } from '../localapi/server/api-dispatcher';
import { ALL_PORTS_IN_USE, APIService } from '../localapi/server/api-service';
import { t } from '../locales';
import { asksToOpen } from './custom-uri';

/** Whether this process may run at all. Each check ends the program when it may not, after a box that says why. */

const log = Logger.getLogger('Main');

const POWERSHELL_PROBE = '[string]$PSVersionTable.PSVersion.Major';
const POWERSHELL_MAJOR = 5;

export async function requireSingleInstance(): Promise<void> {
  if (await desktop().requestSingleInstanceLock()) return;
  log.error('init: the app has already been launched');
  // The running instance has received the command line. Whoever only wanted to open something sees it there, and
  // must not find a box for each answer of a sign-in. On Windows nobody gets one.
  if (Misc.isWin() || asksToOpen(process.argv)) desktop().exit(1);
  await refuse(
    'dialog.error.app-has-already-been-launched.title',
    'dialog.error.app-has-already-been-launched.message',
  );
}

/** The users of a machine share the ports of the local API. */
export async function requireApiPorts(): Promise<void> {
  const { host, port } = APIDispatcher.getInstance();
  const dispatcher = await APIDispatcher.isOldAppRunning(host, port);
  if (!dispatcher.success) {
    log.error(`APIDispatcher.isOldAppRunning(): Failed with [${dispatcher.error}]`);
    await refuse('dialog.error.old-app-is-running.title', 'dialog.error.old-app-is-running.message');
  }
  const own = await APIService.canStart(host);
  if (own.success) return;
  log.error(`APIService.canStart(): Failed with [${own.error}]`);
  if (own.error === ALL_PORTS_IN_USE) {
    await refuse(
      'dialog.error.app-port-is-not-available.title',
      'dialog.error.app-port-is-not-available.message',
    );
  }
  APIService.setDuplicated(true);
}

export async function requirePowerShell(): Promise<void> {
  const { error, code, stdout } = await ShellExec.getInstance().runCmd(POWERSHELL_PROBE, {
    shellType: 'powershell',
  });
  log.info(`init: PowerShell probe: stdout=${stdout}, error=${error}, code=${code}`);
  const reason = findPowerShellFault(stdout.trim(), code);
  if (reason === undefined) {
    log.info('init: Windows PowerShell v5.x detected');
    return;
  }
  log.error(`init: Could not detect Windows PowerShell v5.x: ${reason}`);
  await refuse('dialog.error.powershell-required.title', 'dialog.error.powershell-required.message');
}

/** What PowerShell writes as errors doesn't count: where a company limits it, it complains and works. */
function findPowerShellFault(output: string, code: number | undefined): string | undefined {
  if (code !== 0 || output === '') return `PowerShell exited with code ${code}`;
  if (!/^\d+$/.test(output)) return 'Could not parse PowerShell major version';
  return Number(output) === POWERSHELL_MAJOR ? undefined : 'Required PowerShell not found';
}

async function refuse(title: TextKey, message: TextKey): Promise<never> {
  await desktop().showErrorBox(t(title), t(message));
  return desktop().exit(1);
}
