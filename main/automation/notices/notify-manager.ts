import { setImmediate as nextTurn } from 'node:timers/promises';
import { ActionType, NoticeType } from '../../../common/enums';
import { IPCMessage } from '../../../common/ipc-message';
import { type ActionResult, Notice, type NoticeParameters } from '../../../common/notice';
import type { Cached } from '../../core/cache';
import { CacheManager } from '../../core/cache-manager';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { once } from '../../core/once';
import { t } from '../../locales';
import { ActionFactory, type RunnableAction } from '../actions/action-factory';
import { NoticeCache, type StoredNotice } from './notice-cache';
import { noticeSurface } from './notice-surface';
import { OsNotices } from './os-notices';
import { findSettled } from './settled-certificates';
import { verifierOf } from './toast';
import { translateNotice } from './translate-notice';
import { summarizeUnread } from './unread-summary';

const log = Logger.getLogger('NotifyManager');

const SCRIPT_ACTIONS: readonly string[] = [ActionType.RunScriptsAction, ActionType.RerunPostScriptAction];
/** They can be run again after a success. */
const LASTING_ACTIONS: readonly string[] = [...SCRIPT_ACTIONS, ActionType.DLInstructionAction];

/**
 * What the program has to tell its user: kept in a file, shown in the windows and, where marked so, by the
 * operating system. Each change holds at once, whatever runs: nobody waits for an action, and what was withdrawn stays
 * away.
 */
export class NotifyManager extends CacheManager<StoredNotice> {
  static readonly getInstance = once(() => new NotifyManager());

  /** The actions under way, by what only one of them can have at a time. */
  private readonly running = new Map<string, RunnableAction>();
  /** Ids of notices that the windows have to hear of. */
  private readonly changed = new Set<string>();
  private publishing: Promise<void> | undefined;
  private readonly osNotices = new OsNotices({
    action: (id) => this.handleOsNotificationAction(id),
    click: (id) => this.handleOsNotificationClick(id),
  });

  constructor() {
    super();
    this.cache.onExpired = (id) => this.forget([{ id }]);
  }

  /** Posts without waiting for the windows. Failures are only logged. */
  static notifyMessage(parameters: NoticeParameters): void {
    NotifyManager.getInstance()
      .notify(Notice.create(parameters))
      .catch((error) => log.error(`notifyMessage():${Misc.getErrMsg(error)}`));
  }

  /** Takes the place of stored notices with the same `uniqueId`. Waits until the windows have it. */
  async notify(notice: StoredNotice): Promise<void> {
    if (!notice) throw new Error('Argument notice is null');
    this.setNotification(notice);
    if (notice.os) this.sendOsNotification(notice);
    await this.publishing;
  }

  setNotification(notice: StoredNotice): void {
    if (notice.uniqueId) this.forget(this.findReplaced(notice.uniqueId));
    this.store(notice);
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

  remove(id: string): void {
    this.forget([{ id }]);
  }

  /** For whoever settles a matter. */
  removeUnique(uniqueId: string): void {
    this.forget(this.findReplaced(uniqueId));
  }

  /** Those of one type alone when `type` is given. */
  removeByUserId(userId: string, type?: NoticeType): void {
    const isMeant = (notice: Notice) => notice.userId === userId && (!type || notice.type === type);
    this.forget(this.cache.getAll().filter(isMeant));
  }

  /** Unknown ids are passed over. The window that asks for it knows: to tell it thousands again takes long. */
  setRead(marks: readonly { id: string; isRead: boolean }[]): void {
    for (const { id, isRead } of marks) {
      const notice = this.cache.get(id);
      if (notice && notice.isRead !== isRead) this.cache.set(id, { ...notice, isRead });
    }
    void this.cache.saveSoon();
  }

  translate(notice: StoredNotice): StoredNotice {
    return translateNotice(notice);
  }

  /** Runs the action of a notice. After a success the notice goes, unless its action can be run again. */
  async execute(id: string): Promise<ActionResult> {
    const notice = this.cache.get(id);
    if (notice?.type !== NoticeType.ActionRequired) {
      log.warn(`execute():${id} is no action, or settled`);
      return { success: false, error: '' };
    }
    const action = ActionFactory.fromJSON(notice);
    const place = placeOf(action);
    const other = this.running.get(place);
    if (other) {
      await other.show?.();
      return { success: false, error: t('error.notification.action.in-progress') };
    }
    this.running.set(place, action);
    const result: ActionResult = await action
      .execute()
      .catch((reason) => ({ success: false, error: Misc.getErrMsg(reason) }))
      .finally(() => this.running.delete(place));
    const { success, error } = result;
    log.info(`execute():${action.actionName}: success=${success}, error=${error}`);
    // What has happened meanwhile can have withdrawn the notice, or put another one in its place.
    const kept = this.cache.get(id);
    if (kept && !success) this.store({ ...kept, isRead: true });
    else if (kept && !LASTING_ACTIONS.includes(action.actionName)) this.forget([{ id }]);
    return result;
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
      const isBusy = this.running.has(placeOf(notice));
      const { success } = await this.execute(id);
      if (isBusy) return;
      if (!success) this.osNotices.showAgain(id);
      else if (!SCRIPT_ACTIONS.includes(notice.actionName ?? '')) this.osNotices.close(id);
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
      this.forget(await findSettled(this.cache.getAll()));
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

  private findReplaced(uniqueId: string): StoredNotice[] {
    return this.cache.getAll().filter((notice) => presentUniqueId(notice) === uniqueId);
  }

  private store(notice: StoredNotice): void {
    this.cache.set(notice.id, notice);
    this.publish(notice.id);
  }

  private forget(notices: readonly { id: string }[]): void {
    for (const { id } of notices) {
      this.cache.remove(id);
      this.osNotices.close(id);
      this.publish(id);
    }
  }

  /** A check can post a thousand notices in one go: they are saved and told once. */
  private publish(id: string): void {
    this.changed.add(id);
    this.publishing ??= nextTurn().then(() => {
      this.publishing = undefined;
      void this.cache.saveSoon();
      return this.syncRenderer();
    });
  }

  /** Tells all windows what has changed. One that doesn't take it holds nobody up. */
  private async syncRenderer(): Promise<void> {
    const ids = [...this.changed];
    this.changed.clear();
    try {
      const stored = ids.map((id) => this.cache.get(id)).filter((notice) => notice !== null);
      const present = new Set(stored.map(({ id }) => id));
      const message = IPCMessage.create('NotifyManager', {
        type: 'Notice',
        event: 'Updated',
        notices: stored.map(translateNotice),
        removed: ids.filter((id) => !present.has(id)),
      });
      await noticeSurface.sendToWindows(message);
    } catch (error) {
      log.error(`syncRenderer():${Misc.getErrMsg(error)}`);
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

/** One sign-in at a time waits for the browser. */
const SIGN_INS: readonly string[] = [ActionType.SignInAction, ActionType.ReauthenticateAction];

/** What an action needs for itself. */
const placeOf = ({ id, uniqueId, actionName = '' }: StoredNotice) =>
  SIGN_INS.includes(actionName) ? 'sign-in' : uniqueId || id;
