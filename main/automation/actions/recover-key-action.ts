import { ActionType } from '../../../common/enums';
import { RepeatAction, type RepeatService } from './repeat-action';

/** Offers to bring back a certificate with the key that the web service keeps. */
export class RecoverKeyAction extends RepeatAction<'recover'> {
  override readonly titleId = 'action.title.recover-key';
  override readonly messageId = 'action.msg.recover-key';
  override readonly actionTitleId = 'action.actionTitle.recover-key';
  override actionName = ActionType.RecoverKeyAction;
  /** Its poster names the certificate too. */
  override uniqueId: string = ActionType.RecoverKeyAction;

  constructor(userId: string, service: RepeatService<'recover'>) {
    super(userId, 'recover', service);
  }
}
