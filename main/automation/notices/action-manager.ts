import { NoticeType } from '../../../common/enums';
import type { Result } from '../../../common/result';
import { Lock } from '../../core/lock';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { ActionFactory, type RunnableAction } from '../actions/action-factory';
import type { StoredNotice } from './notice-cache';
import { NotifyManager } from './notify-manager';

const log = Logger.getLogger('ActionManager');

/** The actions among the notices, one operation after the other. None of them throws. */
export class ActionManager {
  static readonly LOCK = 'ActionManagerLock';
  private static instance: ActionManager | undefined;
  private readonly lock = new Lock();

  static getInstance(): ActionManager {
    ActionManager.instance ??= new ActionManager();
    return ActionManager.instance;
  }

  notify(notice: StoredNotice): Promise<void> {
    return this.run('notify', undefined, () => this.store.notify(notice));
  }

  get(id: string): Promise<RunnableAction | undefined> {
    return this.run('get', undefined, async () => {
      const notice = await this.store.get(id);
      return notice?.type === NoticeType.ActionRequired ? ActionFactory.fromJSON(notice) : undefined;
    });
  }

  /** Newest first. */
  getAll(): Promise<RunnableAction[]> {
    const actions: RunnableAction[] = [];
    return this.run('getAll', actions, async () => {
      for (const notice of await this.store.getAll()) {
        if (notice.type === NoticeType.ActionRequired) actions.push(ActionFactory.fromJSON(notice));
      }
      return actions;
    });
  }

  execute(id: string): Promise<Result> {
    return this.run('execute', { success: false, error: '' }, () => this.store.execute(id));
  }

  private get store(): NotifyManager {
    return NotifyManager.getInstance();
  }

  private run<R>(method: string, onFailure: R, work: () => Promise<R>): Promise<R> {
    return this.lock.acquire(ActionManager.LOCK, async () => {
      try {
        return await work();
      } catch (error) {
        log.error(`${method}():${Misc.getErrMsg(error)}`);
        return onFailure;
      }
    });
  }
}
