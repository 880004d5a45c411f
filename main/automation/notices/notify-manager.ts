import { ActionType, NoticeType } from '../../../common/enums';
import { IPCMessage } from '../../../common/ipc-message';
import { Notice, type NoticeParameters } from '../../../common/notice';
import type { Result } from '../../../common/result';
import type { Cached } from '../../core/cache';
import { CacheManager } from '../../core/cache-manager';
import { Lock } from '../../core/lock';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { ActionFactory } from '../actions/action-factory';
import { NoticeCache, type StoredNotice } from './notice-cache';
import { noticeSurface } from './notice-surface';
import { OsNotices } from './os-notices';
import { verifierOf } from './toast';
import { translateNotice } from './translate-notice';
import { summarizeUnread } from './unread-summary';

const log = Logger.getLogger('NotifyManager');

const SCRIPT_ACTIONS: readonly string[] = [ActionType.RunScriptsAction, ActionType.RerunPostScriptAction];
/** They can be run again after a success. */
const LASTING_ACTIONS: readonly string[] = [...SCRIPT_ACTIONS, ActionType.DLInstructionAction];

/**
 * What the program has to tell its user: kept in a file, shown in the windows and, where marked so, by the
 * operating system.
 *
 * An action holds the store's lock for as long as it runs, an hour perhaps. So nobody waits for a posting inside
 * an action, or with the lock of a service, device or token in hand: use `notifyMessage`, or `notify` of
 * `ActionManager` without waiting for it.
 */
export class NotifyManager extends CacheManager<StoredNotice> {
  static readonly LOCK = 'NotifyManagerLock';
  private static instance: NotifyManager | undefined;

  private readonly lock = new Lock();
  private readonly osNotices = new OsNotices({
    action: (id) => this.handleOsNotificationAction(id),
    click: (id) => this.handleOsNotificationClick(id),
  });

  constructor() {
    super();
    this.setName('NotifyManager');
  }

  static getInstance(): NotifyManager {
    NotifyManager.instance ??= new NotifyManager();
    return NotifyManager.instance;
  }

  /** Posts without waiting, so that it fits everywhere. Failures are only logged. */
  static notifyMessage(parameters: NoticeParameters): void {
    NotifyManager.getInstance()
      .notify(Notice.create(parameters))
      .catch((error) => log.error(`notifyMessage():${Misc.getErrMsg(error)}`));
  }

  /** Takes the place of stored notices with the same `uniqueId`. */
  async notify(notice: StoredNotice): Promise<void> {
    if (!notice) throw new Error('Argument notice is null');
    await this.setNotification(notice);
    if (notice.os) this.sendOsNotification(notice);
    await this.syncRenderer();
  }

  async setNotification(notice: StoredNotice): Promise<void> {
    await this.withStore(() => {
      if (notice.uniqueId) this.forget(this.findReplaced(notice.uniqueId));
      this.cache.set(notice.id, notice);
      this.cache.save();
    });
  }

  async get(id: string): Promise<Cached<StoredNotice> | null> {
    return this._get(id);
  }

  /** Newest first. */
  async getAll(): Promise<Cached<StoredNotice>[]> {
    return (await this._getAll()).sort((a, b) => b.createdAt - a.createdAt);
  }

  async getUnreadCount(): Promise<number> {
    return (await this._getAll()).filter(({ isRead }) => !isRead).length;
  }

  async getByUniquePrefix(prefix: string): Promise<StoredNotice[]> {
    return (await this._getAll()).filter(({ uniqueId }) => uniqueId?.startsWith(prefix));
  }

  getByUniqueId(uniqueId: string): StoredNotice | undefined {
    return this.cache.getAll().find((notice) => notice.uniqueId === uniqueId);
  }

  async remove(id: string): Promise<void> {
    await this.withStore(() => {
      this.forget([{ id }]);
      this.cache.save();
    });
  }

  /** Takes no lock: whoever settles a matter withdraws its notice, wherever that happens. */
  removeUnique(uniqueId: string): void {
    const replaced = this.findReplaced(uniqueId);
    if (replaced.length === 0) return;
    this.forget(replaced);
    this.cache.save();
    void this.syncRenderer();
  }

  /** Those of one type alone when `type` is given. */
  async removeByUserId(userId: string, type?: NoticeType): Promise<void> {
    await this.withStore(() => {
      const isMeant = (notice: Notice) => notice.userId === userId && (!type || notice.type === type);
      const meant = this.cache.getAll().filter(isMeant);
      if (meant.length === 0) return;
      this.forget(meant);
      this.cache.save();
    });
    await this.syncRenderer();
  }

  /** One write of the file, however many there are. Unknown ids are passed over. */
  async setRead(marks: readonly { id: string; isRead: boolean }[]): Promise<void> {
    await this.withStore(() => {
      const known = marks.filter(({ id }) => this.cache.get(id));
      for (const { id, isRead } of known) this.cache.set(id, { ...this.cache.get(id)!, isRead });
      if (known.length > 0) this.cache.save();
    });
  }

  translate(notice: StoredNotice): StoredNotice {
    return translateNotice(notice);
  }

  /** Runs the action of a notice. After a success the notice goes, unless its action can be run again. */
  execute(id: string): Promise<Result> {
    return this.withStore(async () => {
      // Looked up under the lock: a second click must not run what the first one has settled.
      const notice = this.cache.get(id);
      if (notice?.type !== NoticeType.ActionRequired) {
        log.warn(`execute():${id} is no action, or settled`);
        return { success: false, error: '' };
      }
      const action = ActionFactory.fromJSON(notice);
      const { success, error } = await action
        .execute()
        .catch((reason) => ({ success: false, error: Misc.getErrMsg(reason) }));
      log.info(`execute():${action.actionName}: success=${success}, error=${error}`);
      // What the user did meanwhile can have withdrawn the notice.
      if (!this.cache.get(id)) return { success, error };
      if (!success) this.cache.set(id, Object.assign(action, { isRead: true }));
      else if (!LASTING_ACTIONS.includes(action.actionName)) this.forget([{ id }]);
      this.cache.save();
      return { success, error };
    });
  }

  /** Gives all windows the present list. A window that doesn't take it holds nobody up. */
  async syncRenderer(): Promise<void> {
    try {
      const notices = (await this.getAll()).map(translateNotice);
      const message = IPCMessage.create('NotifyManager', { type: 'Notice', event: 'Updated', notices });
      await noticeSurface.sendToWindows(message);
    } catch (error) {
      log.error(`syncRenderer():${Misc.getErrMsg(error)}`);
    }
  }

  sendOsNotification(notice: StoredNotice): void {
    this.osNotices.show(translateNotice(notice));
  }

  removeOsNotification(id: string): void {
    this.osNotices.close(id);
  }

  clearOsNotice(): void {
    this.osNotices.closeAll();
  }

  verifyAction(id: string, verifier: string): boolean {
    return verifier === verifierOf(id);
  }

  /** The button of a notification was pressed. */
  handleOsNotificationAction(id: string): Promise<void> {
    return this.answer(id, async () => {
      const notice = this.cache.get(id);
      if (!notice) return;
      const { success } = await this.execute(id);
      if (!success) this.osNotices.showAgain(id);
      else if (!SCRIPT_ACTIONS.includes(notice.actionName ?? '')) this.osNotices.close(id);
      await this.syncRenderer();
    });
  }

  /** The notification itself was clicked. That runs no action, and the notice stays. */
  handleOsNotificationClick(id: string): Promise<void> {
    return this.answer(id, async () => {
      await noticeSurface.openDashboard();
      this.osNotices.close(id);
    });
  }

  /** Keeps the number of unread notices on the tray icon and the badge. */
  readonly periodic = async (): Promise<void> => {
    try {
      await noticeSurface.updateTrayIcon();
      await noticeSurface.updateBadge();
    } catch (error) {
      log.debug(`periodic():${Misc.getErrMsg(error)}`);
    }
  };

  /** Reminds the user of what waits to be read. The reminder itself isn't kept. */
  readonly sendUnreadOsNotice = async (): Promise<void> => {
    const summary = summarizeUnread(await this._getAll());
    if (summary) this.sendOsNotification(summary);
  };

  protected override getCache(): NoticeCache {
    return NoticeCache.getInstance();
  }

  protected override async refresh(): Promise<StoredNotice[]> {
    throw new Error('Method not implemented.');
  }

  private withStore<R>(work: () => R | Promise<R>): Promise<R> {
    return this.lock.acquire(NotifyManager.LOCK, async () => work());
  }

  private findReplaced(uniqueId: string): StoredNotice[] {
    return this.cache.getAll().filter((notice) => presentUniqueId(notice) === uniqueId);
  }

  /** The caller saves. */
  private forget(notices: readonly { id: string }[]): void {
    for (const { id } of notices) {
      this.cache.remove(id);
      this.osNotices.close(id);
    }
  }

  /** Whoever clicked on a notification waits for no result: only the log hears of a failure. */
  private async answer(id: string, work: () => Promise<void>): Promise<void> {
    try {
      if (this.osNotices.has(id)) await work();
      else log.error(`answer():No notification is shown for the notice ${id}`);
    } catch (error) {
      log.error(`answer():${id}: ${Misc.getErrMsg(error)}`);
    }
  }
}

/** Notices of earlier versions stand under the former name of their action. */
function presentUniqueId({ uniqueId }: StoredNotice): string | undefined {
  return uniqueId?.replace(/^RerunPostScriptAction/, ActionType.RunScriptsAction);
}
