import { release, version } from 'node:os';
import { ActionType } from '../../common/enums';
import { IPCMessage } from '../../common/ipc-message';
import { uniqueActionId } from '../../common/notice';
import { desktop } from '../../platform/desktop';
import { startFolder } from '../../platform/host';
import { defaultSession } from '../../platform/network';
import { showRerunNotification } from '../automation/scripts/rerun-notices';
import { ConfigManager } from '../core/config/config-manager';
import { ContextUtils } from '../core/context-utils';
import { Logger } from '../core/logger';
import { Misc } from '../core/misc';
import { ProxyManager } from '../core/net/proxy-manager';
import { notices } from '../core/notices';
import { currentLanguage, onLanguageChange, t } from '../locales';
import { ProfileManager } from '../server/records/profile-manager';
import { TokenManager } from '../token/token-manager';
import { AppContext } from './app-context';
import { handleError } from './critical-error';
import { handleLastArgument, toLogText } from './custom-uri';
import { IPCClient } from './ipc-client';
import { MenuFactory } from './menu';
import { offerSignIn } from './offer-sign-in';
import { checkAgentRegistration, checkKeyStoreRegistration } from './registration-check';

const log = Logger.getLogger('Main');

const REQUEST_ORIGIN = 'hvkeyward://localhost';

/** What happens once the desktop is ready, in this order. A step that fails doesn't keep the later ones back. */
const STEPS: readonly [label: string, step: (startMs: number) => unknown][] = [
  ['0) Prepare', prepare],
  ['2.1) Initialize AppContext', () => AppContext.getInstance().initialize()],
  ['2.2) Activate AppContext', () => AppContext.getInstance().activate()],
  [
    '3) Initialize Widget (Locale and Task Tray) ',
    () => AppContext.getInstance().createTray(MenuFactory.create),
  ],
  [
    '4) Get HVL(Token|Provider) registration status and notify if required and sync certificates.',
    // The token's page shows what is wrong with a registration.
    quietly('Registration status unknown: ', checkKeyStoreRegistration),
  ],
  [
    '4b) Get QRE(Token|Provider) registration status and notify if required',
    quietly('Registration status unknown: ', checkAgentRegistration),
  ],
  ['5) Show rerun notification for failed postscripts if required', showRerunNotification],
  [
    '6) Try device token login',
    quietly('6) Caught exception while trying to login with HVL token: ', checkDeviceToken),
  ],
  [
    '7) Notify for sign-in if configured',
    quietly('Caught exception while checking sign-in configuration', offerSignIn),
  ],
  // The profiles may come from a slow web service, and whoever opened the program with an address waits for step 10.
  ['8) Clean up notification', () => void withdrawStaleOffers()],
  ['9) App Ready Message ', tellReady],
  ['10) Handle command line argument (custom URI or SMPB decryption)', handleCommandLine],
];

export async function readySequence(): Promise<void> {
  const startMs = performance.now();
  log.info(`AppEvent[ready]:locale=${currentLanguage()}, os=${version()} ${release()}`);
  log.info(`AppEvent[ready]:user=${ContextUtils.getUsername()}, home=${ContextUtils.getUserHomeDir()}`);
  log.info(`AppEvent[ready]:environment=${Object.keys(process.env).join(', ')}`);
  for (const [label, step] of STEPS) {
    log.debug(`AppEvent[ready]:${label}`);
    try {
      await step(startMs);
    } catch (error) {
      log.error(`AppEvent[ready]:${label} failed`);
      // Nobody waits for the box: the user may be away.
      void handleError(Misc.getErrMsg(error), error instanceof Error ? error.stack : '');
    }
  }
}

async function prepare(): Promise<void> {
  const { dock } = desktop();
  dock?.hide();
  const setDockMenu = () =>
    dock?.setMenu([
      {
        type: 'item',
        label: t('menu.dashboard'),
        click: () => AppContext.getInstance().openWaitFocusDashboard(),
      },
    ]);
  setDockMenu();
  onLanguageChange(setDockMenu);
  defaultSession.onBeforeSendHeaders((headers) => ({ ...headers, origin: REQUEST_ORIGIN }));
  defaultSession.setCertificateVerifyProc((check) => {
    const { hostname, subjectName, errorCode, verificationResult } = check;
    log.debug(`CertificateVerify:host=${hostname}, subject=${subjectName}, error=${errorCode}`);
    log.info(`CertificateVerify:result=${verificationResult}`);
    return errorCode;
  });
  await ProxyManager.getInstance().setProxyToSession(defaultSession);
  ConfigManager.getInstance().onChange(() =>
    IPCClient.send(
      IPCMessage.create('ConfigManager', {
        type: 'Config',
        event: 'Update',
        config: ConfigManager.getInstance().getPartial(),
      }),
    ),
  );
}

/** A step whose failure the user can do nothing about: only the log hears of it. */
function quietly(complaint: string, step: () => Promise<void>): () => Promise<void> {
  return () => step().catch((error) => log.error(`AppEvent[ready]:${complaint}${Misc.getErrMsg(error)}`));
}

async function checkDeviceToken(): Promise<void> {
  const token = TokenManager.getInstance().getDeviceToken();
  if (!token) {
    log.info('AppEvent[ready]:6) No device token, skipping its login');
    return;
  }
  const result = await token.verifyLoginAndUpdatePin();
  log.info(`AppEvent[ready]:6) result=${JSON.stringify(result)}`);
}

/** An offer to enroll may be older than the decision that the profile's certificates are imported. */
const withdrawStaleOffers = quietly("8) The profiles can't be read: ", async () => {
  for (const { id, isForImport } of await ProfileManager.getInstance().getAll()) {
    if (isForImport) notices.removeUnique(uniqueActionId(ActionType.EnrollCertAction, id));
  }
});

function tellReady(startMs: number): void {
  const line = '='.repeat(45);
  log.info(`AppEvent[ready]:elapsed = ${(performance.now() - startMs).toFixed(2)}(ms)`);
  for (const text of [line, 'Now Application is ready', line]) log.info(text);
  log.info(`Version = ${AppContext.getInstance().version}`);
}

async function handleCommandLine(): Promise<void> {
  const argv = process.argv.slice(2);
  if (argv.length === 0) return;
  log.info(`AppEvent[ready]:command line=${toLogText(argv)}`);
  if (await handleLastArgument(argv, startFolder)) return;
  log.warn('AppEvent[ready]:Last command is neither a custom URI nor an SMPB decrypt request');
  log.warn('AppEvent[ready]:Ignoring command line argument');
}
