import { resolve } from 'node:path';
import { NotifyManager } from '../automation/notices/notify-manager';
import { URI_SCHEME } from '../core/build-settings';
import { Logger } from '../core/logger';
import { Misc } from '../core/misc';
import { AuthMgmtService } from '../server/sign-in/auth-mgmt-service';
import { AppContext } from './app-context';
import { isSmpbFile, SmpbManager } from './bundles/smpb-manager';

const log = Logger.getLogger('Main');

/**
 * Routes one address of the program's own scheme. Any web page can open one, so a text that is no address
 * only leaves a line in the log.
 */
export async function customUriCall(urlStr: string): Promise<void> {
  const context = AppContext.getInstance();
  context.focusDashboard();
  if (!URL.canParse(urlStr)) {
    log.warn('customUriCall():Not an address, ignoring it');
    return;
  }
  const url = new URL(urlStr);
  // "hvkeyward://signin" names its route as the host, "hvkeyward:/oauth2/callback" as the path.
  const route = (url.host + url.pathname).replace(/^\/|\/$/g, '');
  log.debug(`customUriCall():route=${route}`);
  if (route === 'signin' || route === 'oauth2/callback') {
    // The tokens aren't there yet while the program starts.
    await context.waitForActivate();
    await AuthMgmtService.getInstance().processUrl(route, url);
  }
  if (route === 'dashboard') await context.openWaitFocusDashboard();
  if (route === 'notification') await answerNotification(url.searchParams);
}

/** A click on a notification of Windows. Any web page can open such an address, so it must prove where it is from. */
async function answerNotification(query: URLSearchParams): Promise<void> {
  const id = query.get('id');
  const verifier = query.get('actionVerifier');
  if (!id || !verifier) {
    log.debug('customUriCall():An answer to a notification without its id or verifier');
    return;
  }
  const store = NotifyManager.getInstance();
  if (!store.verifyAction(id, verifier)) {
    log.debug('customUriCall():Failed to verify the action');
    return;
  }
  const event = query.get('event');
  if (event === 'action') {
    await AppContext.getInstance().waitForActivate();
    await store.handleOsNotificationAction(id);
  }
  if (event === 'click') await store.handleOsNotificationClick(id);
}

/** For the log: what follows the route can be the answer of a sign-in, which is as good as a password. */
export function toLogText(argv: readonly string[]): string {
  return JSON.stringify(
    argv.map((argument) => (argument.startsWith(URI_SCHEME) ? argument.split(/[?#]/, 1)[0] : argument)),
  );
}

/** Whether the command line names an address or a file for `handleLastArgument`. */
export function asksToOpen(argv: readonly string[]): boolean {
  const last = argv.at(-1) ?? '';
  return last.startsWith(URI_SCHEME) || isSmpbFile(last);
}

/**
 * What a command line asks for stands last in it. Gives false when that is nothing the program knows.
 * @param workingFolder where the command line was written: a path in it starts there
 */
export async function handleLastArgument(argv: readonly string[], workingFolder: string): Promise<boolean> {
  const last = argv.at(-1) ?? '';
  if (last.startsWith(URI_SCHEME)) await customUriCall(last);
  else if (isSmpbFile(last)) await SmpbManager.getInstance().decrypt(resolve(workingFolder, last));
  else return false;
  return true;
}

/** The system opens a file with the program. */
export async function openFile(path: string): Promise<void> {
  if (isSmpbFile(path)) await SmpbManager.getInstance().decrypt(path);
  else log.warn(`AppEvent[open-file]:Unsupported file type, ignoring ${path}`);
}

/** The user has started the program again while this one runs. */
export async function secondInstance(argv: string[], workingFolder: string, data: unknown): Promise<void> {
  log.debug(`AppEvent[second-instance]:${toLogText(argv)}, ${JSON.stringify({ workingFolder, data })}`);
  if (await handleLastArgument(argv, workingFolder)) return;
  const context = AppContext.getInstance();
  if (context.dashboard) context.focusDashboard();
  else if (Misc.isMac()) context.tray?.popUpContextMenu();
}
