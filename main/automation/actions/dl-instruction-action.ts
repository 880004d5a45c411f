import { ActionType } from '../../../common/enums';
import { IPCMessage } from '../../../common/ipc-message';
import { Action } from '../../../common/notice';
import type { Result } from '../../../common/result';
import { noticeSurface } from '../notices/notice-surface';

/** Has the dashboard download the instructions of a certificate profile, `profileId` in `actionParm`. */
export class DLInstructionAction extends Action {
  override title = '';
  override readonly actionTitleId = 'action.actionTitle.dl-instruction';
  override actionName = ActionType.DLInstructionAction;
  override os = true;

  async execute(): Promise<Result> {
    const { actionParm } = this;
    if (!actionParm['profileId']) return { success: false, error: 'profileId is not set.' };
    await noticeSurface.openDashboard();
    await noticeSurface.sendToWindows(
      IPCMessage.create('ActionManager', {
        type: 'Action',
        actionType: ActionType.DLInstructionAction,
        data: actionParm,
      }),
    );
    return { success: true, error: '' };
  }
}
