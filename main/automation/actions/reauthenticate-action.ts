import { ActionType } from '../../../common/enums';
import { Action, uniqueActionId } from '../../../common/notice';
import type { Result } from '../../../common/result';
import { finishInBrowser, type SignInOperation } from './user-operation';

export interface ReauthenticationService extends SignInOperation {
  reauth(deviceId: string): Promise<Result>;
}

/** Signs the user in again, for the device setting `deviceId` in `actionParm`. */
export class ReauthenticateAction extends Action {
  override readonly titleId = 'action.title.re-authenticate';
  override readonly messageId = 'action.msg.re-authenticate';
  override readonly actionTitleId = 'action.actionTitle.re-authenticate';
  override actionName = ActionType.ReauthenticateAction;
  override os = true;
  /** Private: the action is stored as JSON. */
  readonly #service: ReauthenticationService;

  constructor(userId: string, service: ReauthenticationService) {
    super();
    this.userId = userId;
    this.uniqueId = uniqueActionId(ActionType.ReauthenticateAction, userId);
    this.#service = service;
  }

  async execute(): Promise<Result> {
    const { deviceId } = this.actionParm;
    if (!deviceId) return { success: false, error: 'deviceId is not set' };
    const started = await this.#service.reauth(String(deviceId));
    return finishInBrowser(this.#service, started, 'action.reauth.error.fail');
  }

  show(): Promise<void> {
    return this.#service.showPage();
  }
}
