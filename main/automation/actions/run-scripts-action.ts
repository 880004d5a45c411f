import { ActionType } from '../../../common/enums';
import { Action } from '../../../common/notice';
import type { Result } from '../../../common/result';
import { askDashboard } from './ask-dashboard';

/**
 * Has the dashboard offer the scripts of a certificate, `certSpkiHash` in `actionParm`: those that failed on the token
 * `tokenId`, or all of the profile `profileId`.
 */
export class RunScriptsAction extends Action {
  override readonly titleId = 'action.title.post-scripts-failure';
  override readonly messageId = 'action.msg.post-scripts-failure';
  override readonly actionTitleId = 'action.actionTitle.post-scripts-failure';
  override actionName = ActionType.RunScriptsAction;
  override uniqueId = ActionType.RunScriptsAction;
  override os = true;

  async execute(): Promise<Result> {
    const { certSpkiHash, tokenId, profileId } = this.actionParm;
    if (!certSpkiHash) return { success: false, error: 'certSpkiHash is not set.' };
    if (!tokenId && !profileId) return { success: false, error: 'tokenId or profileId is not set.' };
    return askDashboard(ActionType.RunScriptsAction, this.actionParm);
  }
}
