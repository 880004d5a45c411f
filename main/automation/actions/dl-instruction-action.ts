import { ActionType } from '../../../common/enums';
import { Action } from '../../../common/notice';
import type { Result } from '../../../common/result';
import { askDashboard } from './ask-dashboard';

/** Has the dashboard download the instructions of a certificate profile, `profileId` in `actionParm`. */
export class DLInstructionAction extends Action {
  override title = '';
  override readonly actionTitleId = 'action.actionTitle.dl-instruction';
  override actionName = ActionType.DLInstructionAction;
  override os = true;

  async execute(): Promise<Result> {
    if (!this.actionParm['profileId']) return { success: false, error: 'profileId is not set.' };
    return askDashboard(ActionType.DLInstructionAction, this.actionParm);
  }
}
