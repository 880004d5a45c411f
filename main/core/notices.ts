import type { ActionType } from '../../common/enums';
import type { Action, Notice } from '../../common/notice';

/** What every folder may do with the notices for the user. Their store stands above those that post. */
export interface Notices {
  /**
   * Stores the notice in place of those with the same `uniqueId`. Nobody waits for it or hears of a failure, so it
   * may be called under any lock and from an action.
   */
  post(notice: Notice): void;
  /** An action with its usual texts, for the poster to complete. */
  createAction(name: ActionType, userId?: string): Action;
  /** Withdraws the notices with exactly this `uniqueId`. */
  removeUnique(uniqueId: string): void;
}

export let notices: Notices;

/** Called once at start. */
export function connectNotices(store: Notices): void {
  notices = store;
}
