import { Action } from '../../common/notice';
import type { Result } from '../../common/result';
import { Logger } from './logger';

/** Nobody posts it any more; stored ones of older versions are still shown. */
export class ApplyPINPolicyAction extends Action {
  override readonly titleId = 'action.title.pin-policy-applied';
  override readonly messageId = 'action.msg.pin-policy-applied';
  override readonly actionTitleId = 'action.actionTitle.pin-policy-applied';
  override uniqueId = 'ApplyPINPolicyAction';
  override actionName = 'ApplyPINPolicyAction';
  override os = true;

  async execute(): Promise<Result> {
    const log = Logger.getLogger('ApplyPINPolicyAction');
    log.debug('execute(): ENTER');
    log.debug('execute(): LEAVE');
    return { success: false, error: 'Not Implemented' };
  }
}
