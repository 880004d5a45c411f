import { ActionType } from '../../../common/enums';
import { RepeatAction, type RepeatService } from './repeat-action';

/** Offers to replace a certificate that nears its end. */
export class RenewCertAction extends RepeatAction<'renew'> {
  override readonly titleId = 'action.title.renew-cert';
  override readonly messageId = 'action.msg.renew-cert';
  override readonly actionTitleId = 'action.actionTitle.renew-cert';
  override actionName = ActionType.RenewCertAction;
  /** Its poster names the certificate too. */
  override uniqueId: string = ActionType.RenewCertAction;

  constructor(userId: string, service: RepeatService<'renew'>) {
    super(userId, 'renew', service);
  }
}
