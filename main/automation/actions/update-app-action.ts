import { ActionType } from '../../../common/enums';
import { Action } from '../../../common/notice';
import type { Result } from '../../../common/result';
import { toResult, type UserOperation } from './user-operation';

export interface UpdatingService extends UserOperation {
  /** A manual check asks the user before it downloads anything. */
  checkForUpdates(isManual: boolean): Promise<unknown>;
}

/** Updates the program. Its poster names the new version in the texts' parameters. */
export class UpdateAppAction extends Action {
  override readonly titleId = 'action.title.app-upgrade-required';
  override readonly messageId = 'action.msg.app-upgrade-required';
  override readonly actionTitleId = 'action.actionTitle.app-upgrade-required';
  override actionName = ActionType.UpdateAppAction;
  override uniqueId = ActionType.UpdateAppAction;
  override os = true;
  /** Private: the action is stored as JSON. */
  readonly #service: UpdatingService;

  constructor(service: UpdatingService) {
    super();
    this.#service = service;
  }

  async execute(): Promise<Result> {
    await this.#service.checkForUpdates(true);
    const status = await this.#service.waitForEnd();
    return toResult(status, 'action.update.error.fail', 'action.update.cancelled');
  }
}
