/*
 * Takes the process from bare start to the point where it listens for the desktop. Configuration
 * and logging come first, then the context, then the connections between the parts, which are made
 * before any check can need them. The checks that can refuse the start follow, and after them the
 * cleaning of folders and the entries in the system. Steps the program can do without go through
 * `attempt`, so their failure costs a warning and not the start.
 */
import { readFileSync } from 'node:fs';
import { desktop } from '../../platform/desktop';
import { CertManager } from '../certops/cert-manager';
import { URI_SCHEME } from '../core/build-settings';
import { ConfigManager } from '../core/config/config-manager';
import { CACHE_DIR, ContextUtils, HKW_HOME, LOG_DIR } from '../core/context-utils';
import { Logger } from '../core/logger';
import { startLogging } from '../core/logging/start-logging';
import { Misc } from '../core/misc';
import { removeUnfinished } from '../core/whole-file';
import { ServiceManager } from '../localapi/service-manager';
import { startTranslator } from '../locales';
import { undoReplacement } from '../token/kinds/token-files';
import { TokenManager } from '../token/token-manager';
import { AppContext } from './app-context';
import { SMPB_EXTENSION } from './bundles/smpb-manager';
import { connectCertificateOperations } from './connect-certops';
import { connectGlck } from './connect-glck';
import { connectLocalApi } from './connect-localapi';
import { connectNoticeStore } from './connect-notices';
import { connectDeviceRegistrations } from './connect-registrations';
import { connectSignIn } from './connect-sign-in';
import { connectTokens } from './connect-tokens';
import { registerEvents } from './events';
import { requireApiPorts, requirePowerShell, requireSingleInstance } from './start-checks';

const log = Logger.getLogger('Main');

/**
 * What happens before the desktop is ready: it decides whether this process may run at all. Each step is
 * awaited before the next begins. The texts of refusals need the translator, so it comes before them.
 */
export async function loadSequence(): Promise<void> {
  const { logger, setting } = ConfigManager.getInstance().getConfig();
  startLogging(logger);
  // The connecting functions below call `AppContext.getInstance()`, so the context is created
  // ahead of them.
  AppContext.create().managers = [
    TokenManager.getInstance(),
    CertManager.getInstance(),
    ServiceManager.getInstance(),
  ];
  connectNoticeStore();
  connectGlck();
  connectTokens();
  connectLocalApi();
  connectDeviceRegistrations();
  connectCertificateOperations();
  connectSignIn();
  startTranslator(setting.locale);
  log.info(`[Start HKW]init: mode=${process.env.NODE_ENV ?? 'production'}, platform=${process.platform}`);
  log.info(`init: versions=${JSON.stringify(process.versions)}`);
  logExtraAuthorities();
  await requireSingleInstance();
  await requireApiPorts();
  // Placed behind the check for a single instance, because it deletes unfinished files in folders
  // that another running copy would be writing to.
  await clearFolders();
  if (Misc.isWin()) await requirePowerShell();
  log.info('init: Hardware Acceleration is disabled');
  await registerOpener();
  if (!Misc.isWin()) await attempt('The program will not open at login', () => desktop().openAtLogin());
  // Attached last, so the `ready` event can't lead into `readySequence` from here before the steps
  // above are done.
  registerEvents();
}

/** Those of the file that the environment names: the program's connections trust them too. */
function logExtraAuthorities(): void {
  const file = ContextUtils.getCAChain();
  if (file === '') {
    log.debug('init: NODE_EXTRA_CA_CERTS is not defined');
    return;
  }
  let certificates: string;
  // A file that can't be read only leaves a line in the log, and the start goes on.
  try {
    certificates = readFileSync(file, 'ascii');
  } catch (error) {
    log.debug(`init: CA File NotFound ${file}: ${Misc.getErrMsg(error)}`);
    return;
  }
  log.debug(certificates === '' ? `init: CA File is Empty${file}` : `init: CA File=${certificates}`);
}

async function clearFolders(): Promise<void> {
  try {
    undoReplacement();
  } catch (error) {
    // Logged as an error, where `attempt` would only warn. The cleaning below still runs.
    log.error(`init: The token that a restore has removed isn't back yet: ${Misc.getErrMsg(error)}`);
  }
  for (const folder of [HKW_HOME, CACHE_DIR, LOG_DIR]) {
    // One attempt per folder, so a failure in the first doesn't keep the others from being
    // cleaned.
    await attempt(`Unfinished files stay in ${folder}`, () => removeUnfinished(folder));
  }
}

async function registerOpener(): Promise<void> {
  // The start address comes back to `customUriCall`, where its host gives the route `dashboard`
  // and opens that window. An answer of false is only logged.
  const isRegistered = await desktop().registerOpener({
    scheme: URI_SCHEME,
    extension: SMPB_EXTENSION,
    startAddress: `${URI_SCHEME}://dashboard`,
  });
  log.info(`${isRegistered ? 'Success' : 'Failed at'} setAsDefaultProtocolClient()`);
}

/** For what the program can do without. */
async function attempt(consequence: string, step: () => unknown): Promise<void> {
  // Awaiting inside the `try` catches both what a plain function throws and what a promise rejects
  // with, so `step` may be either kind.
  try {
    await step();
  } catch (error) {
    log.warn(`init: ${consequence}: ${Misc.getErrMsg(error)}`);
  }
}
