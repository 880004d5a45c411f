import type { ActionType } from '../../../common/enums';
import type { Action, ActionResult } from '../../../common/notice';
import { t } from '../../locales';

/** An action that can be run. What `execute` throws counts as its failure. */
export interface RunnableAction extends Action {
  execute(): Promise<ActionResult>;
  /** While it runs: brings the user back to where he is at work. */
  show?(): Promise<void> | void;
}

/** Stored actions know whose they are; only some kinds ask. */
export type CreateAction = (userId: string) => RunnableAction;

/** Makes actions by their names. Each kind is registered in ./index. */
export class ActionFactory {
  private static readonly kinds = new Map<string, CreateAction>();

  static register(name: ActionType, create: CreateAction): void {
    ActionFactory.kinds.set(name, create);
  }

  /** Throws for a name that no kind has: a newer version of the program may have stored it. */
  static create(name: string, userId?: string): RunnableAction {
    const kind = ActionFactory.kinds.get(name);
    if (!kind) throw new Error(t('action.unknown-action', { name }));
    return kind(userId || 'unknown');
  }

  /** A stored action, with everything as it was stored. */
  static fromJSON(record: Partial<Action>): RunnableAction {
    return Object.assign(ActionFactory.create(record.actionName ?? '', record.userId), record);
  }
}
