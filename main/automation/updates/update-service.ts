import { rmSync } from 'node:fs';
import { join } from 'node:path';
import type { ServiceConfig } from '../../../common/configuration';
import { ActionStatus, ActionType } from '../../../common/enums';
import { Notice } from '../../../common/notice';
import type { TextKey } from '../../../common/text-key';
import type { UpdateFeed } from '../../../common/update-feed';
import { desktop } from '../../../platform/desktop';
import { appVersion } from '../../../platform/host';
import { defaultSession, NetError } from '../../../platform/network';
import { installAfterEnd } from '../../../platform/updates/install';
import { UpdateClient } from '../../../platform/updates/update-client';
import { isSignatureTrusted } from '../../core/authenticode';
import { ConfigManager } from '../../core/config/config-manager';
import { LOG_DIR, TEMP_DIR } from '../../core/context-utils';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import type { NetErrorCode } from '../../core/net/net-errors';
import { NetworkManager } from '../../core/net/network-manager';
import { answerProxy } from '../../core/net/proxy-login';
import { notices } from '../../core/notices';
import { once } from '../../core/once';
import { Service } from '../../core/service';
import { shellExec } from '../../core/shell-exec';
import { t } from '../../locales';
import { noticeSurface } from '../notices/notice-surface';

const log = Logger.getLogger('UpdateService');

/** From so many failed automatic checks on, the user hears of them. */
const REPORTED_ERRORS = 5;
/** A check without an answer is soon repeated. Who is offline for a day must not hear of it each hour. */
const COUNTED_EVERY_MS = 86_400_000;

const SERVER_TIMEOUT_MS = 60_000;
const MAX_INSTALLER_BYTES = 1024 ** 3;

/** Time for whoever asked for the update to note that it has come. */
const BEFORE_QUIT_MS = 2_000;

const FAILURE_TITLES: Record<NetErrorCode, TextKey> = {
  'wrong-answer': 'dialog.update.title.wrong-answer',
  'name-not-resolved': 'dialog.update.title.name-not-resolved',
  'internet-disconnected': 'dialog.update.title.internet-disconnected',
  'network-changed': 'dialog.update.title.network-changed',
  'address-unreachable': 'dialog.update.title.address-unreachable',
  'conn-refused': 'dialog.update.title.conn-refused',
  'conn-reset': 'dialog.update.title.conn-reset',
  'conn-timed-out': 'dialog.update.title.conn-timed-out',
  'proxy-conn-failed': 'dialog.update.title.proxy-conn-failed',
  'tunnel-conn-failed': 'dialog.update.title.tunnel-conn-failed',
  'proxy-not-in-settings': 'dialog.update.title.proxy-not-in-settings',
  aborted: 'dialog.update.title.aborted',
  'network-io-suspended': 'dialog.update.title.network-io-suspended',
  'proxy-configuration-failed': 'dialog.update.title.proxy-configuration-failed',
  'cert-authority-invalid': 'dialog.update.title.cert-authority-invalid',
  'proxy-cert-invalid': 'dialog.update.title.proxy-cert-invalid',
  'cert-date-invalid': 'dialog.update.title.cert-date-invalid',
  'invalid-address': 'dialog.update.title.invalid-address',
  'file-not-found': 'dialog.update.title.file-not-found',
  'installer-not-signed': 'dialog.update.title.installer-not-signed',
};

/** Keeps the program up to date. Its `actionStatus` tells how far the update is. */
export class UpdateService extends Service {
  private errorCount = 0;
  private countedAt = Number.NEGATIVE_INFINITY;

  constructor(
    config: ServiceConfig,
    private readonly address: string,
    private readonly install = installAfterEnd,
  ) {
    super(config);
  }

  /** The address of the feed holds until the program ends. */
  static override readonly getInstance = once(() => {
    const config = ConfigManager.getInstance();
    return new UpdateService(
      config.getServiceConfig('UpdateService'),
      (Misc.isDev() && process.env.HKW_UPDATE_SERVER) || config.getConfig().setting.updateServer,
    );
  });

  /** The job "AutoUpdateCheck". False when the update server gave no answer. */
  async autoUpdateCheck(): Promise<boolean> {
    const { autoUpdate } = ConfigManager.getInstance().getConfig().setting;
    if (this.status !== 'ACTIVE' || !autoUpdate) return true;
    return this.checkForUpdates(false);
  }

  /**
   * Never throws. With `isManual` the user sees how it ends, and a newer version is installed if they agree. Otherwise
   * a notice offers it. False when the update server gave no answer.
   */
  async checkForUpdates(isManual: boolean): Promise<boolean> {
    if (this.actionStatus === ActionStatus.RUNNING) return true;
    this.actionStatus = ActionStatus.RUNNING;
    try {
      const update = await this.client.check();
      log.info(`checkForUpdates():newer version=${update?.version}`);
      if (!update) this.settle(isManual);
      else if (isManual) await this.offer(update);
      else this.announce(update);
      return true;
    } catch (error) {
      this.fail(error, isManual);
      return !(error instanceof NetError);
    }
  }

  private get client(): UpdateClient {
    return new UpdateClient({
      address: this.address,
      folder: join(TEMP_DIR, 'updates'),
      session: defaultSession,
      version: appVersion(),
      timeoutMs: SERVER_TIMEOUT_MS,
      maxInstallerBytes: MAX_INSTALLER_BYTES,
      onLogin: answerProxy,
    });
  }

  private settle(isManual: boolean): void {
    this.actionStatus = ActionStatus.NONE;
    this.errorCount = 0;
    notices.removeUnique(ActionType.UpdateAppAction);
    // Nobody waits for the box: the user may be away.
    if (isManual) void showBox('dialog.update.not-found', 'dialog.update.not-found-msg');
  }

  private announce({ version }: UpdateFeed): void {
    this.actionStatus = ActionStatus.NONE;
    const texts = { messageParm: { version }, actionTitleParm: { version } };
    notices.post(Object.assign(notices.createAction(ActionType.UpdateAppAction), texts));
  }

  private async offer(update: UpdateFeed): Promise<void> {
    const answer = await showBox('dialog.update.found', 'dialog.update.found-msg', ['Yes', 'No']);
    if (answer !== 0) {
      this.actionStatus = ActionStatus.CANCELLED;
      return;
    }
    const installer = await this.client.download(update);
    await assertSigned(installer);
    await showBox('dialog.update.install', 'dialog.update.install-msg');
    this.actionStatus = ActionStatus.SUCCESS;
    this.quitAndInstall(installer).catch((error) => this.fail(error, true));
  }

  private async quitAndInstall(installer: string): Promise<void> {
    await Misc.sleep(BEFORE_QUIT_MS);
    await this.install(installer, ConfigManager.getInstance().getConfig().setting.winSilentUpdate ?? true);
    desktop().quit();
  }

  private fail(error: unknown, isManual: boolean): void {
    this.actionStatus = ActionStatus.FAIL;
    const reason = Misc.getErrMsg(error);
    log.error(`checkForUpdates():${reason}`);
    if (isManual) {
      this.errorCount = 0;
      const network = NetworkManager.getInstance();
      const known = network.getNetError(reason);
      const title = known ? t(FAILURE_TITLES[known.code]) : 'Error';
      const text = network.getNetErrorMsg(reason, this.address, true);
      void desktop().showErrorBox(title, text || `Check logs at ${LOG_DIR} for details.`);
      return;
    }
    const now = performance.now();
    if (now - this.countedAt < COUNTED_EVERY_MS) return;
    this.countedAt = now;
    this.errorCount++;
    if (this.errorCount < REPORTED_ERRORS) return;
    const titleId = 'notice.title.auto-update-check-failed';
    notices.post(Notice.create({ titleId, messageId: 'notice.msg.auto-update-check-failed', os: true }));
  }
}

function showBox(title: TextKey, message: TextKey, buttons?: string[]): Promise<number> {
  const icon = noticeSurface.iconPath;
  return desktop().showMessageBox({ type: 'info', title: t(title), message: t(message), buttons, icon });
}

/** The feed vouches for the file, and whoever speaks for the server could change both. So the system judges too. */
async function assertSigned(installer: string): Promise<void> {
  const isSigned = Misc.isWin()
    ? await isSignatureTrusted(installer)
    : (await shellExec.runCmd(['spctl', '--assess', '--type', 'install', installer])).success;
  if (isSigned) return;
  rmSync(installer, { force: true });
  throw new Error('The installer is not signed by anybody whom the system trusts');
}
