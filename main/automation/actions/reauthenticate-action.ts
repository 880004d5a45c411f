import { ActionStatus, ActionType } from '../../../common/enums';
import { Action, uniqueActionId } from '../../../common/notice';
import type { Result } from '../../../common/result';
import { t } from '../../locales';
import { type UserOperation, waitForUser } from './user-operation';

const LIMIT_MS = 600_000;

export interface ReauthenticationService extends UserOperation {
  reauth(deviceId: string): Promise<Result>;
  /** The user has taken too long. */
  expireSession(): void;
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
    const { success, error } = await this.#service.reauth(String(deviceId));
    if (!success) return { success, error };
    const status = await waitForUser(this.#service, LIMIT_MS);
    if (status === undefined) {
      this.#service.expireSession();
      return { success: false, error: t('action.reauth.error.session-expired') };
    }
    if (status !== ActionStatus.FAIL) return { success: true, error: '' };
    return { success: false, error: t('action.reauth.error.fail') };
  }
}
