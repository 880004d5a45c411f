/*
 * Offers the notices that ask for something as runnable actions, and hands new notices and runs on
 * to the notice store. Each public method works through attempt, which logs an exception and
 * answers with a fallback chosen by that method.
 */
import { NoticeType } from '../../../common/enums';
import type { ActionResult } from '../../../common/notice';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { once } from '../../core/once';
import { ActionFactory, type RunnableAction } from '../actions/action-factory';
import type { StoredNotice } from './notice-cache';
import { NotifyManager } from './notify-manager';

const log = Logger.getLogger('ActionManager');

/** The actions among the notices. None of these throws. */
export class ActionManager {
  static readonly getInstance = once(() => new ActionManager());

  notify(notice: StoredNotice): Promise<void> {
    return attempt('notify', undefined, () => this.store.notify(notice));
  }

  get(id: string): Promise<RunnableAction | undefined> {
    return attempt('get', undefined, async () => {
      const notice = await this.store.get(id);
      return notice?.type === NoticeType.ActionRequired ? ActionFactory.fromJSON(notice) : undefined;
    });
  }

  /** Newest first. */
  getAll(): Promise<RunnableAction[]> {
    // This array is the fallback too: if the third of five actions cannot be built, the first two
    // are still returned.
    const actions: RunnableAction[] = [];
    return attempt('getAll', actions, async () => {
      for (const notice of await this.store.getAll()) {
        if (notice.type === NoticeType.ActionRequired) actions.push(ActionFactory.fromJSON(notice));
      }
      return actions;
    });
  }

  execute(id: string): Promise<ActionResult> {
    // The empty error stands for an exception, whose text goes to the log. A failure that the
    // store returns as a result passes unchanged.
    return attempt('execute', { success: false, error: '' }, () => this.store.execute(id));
  }

  private get store(): NotifyManager {
    return NotifyManager.getInstance();
  }
}

async function attempt<R>(method: string, onFailure: R, work: () => Promise<R>): Promise<R> {
  try {
    // Without the await, a rejected promise would leave the function past the catch.
    return await work();
  } catch (error) {
    log.error(`${method}():${Misc.getErrMsg(error)}`);
    return onFailure;
  }
}
