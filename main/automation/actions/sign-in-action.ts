/*
 * Turns an administrator's sign-in entry into a sign-in in the browser. Executing looks the
 * account up in the `signIn` list of the configuration, starts the service with the host found
 * there, and waits through `finishInBrowser` for the end. The checks come before the service is
 * called, so a missing id, entry or host gives an error and starts nothing.
 */
import { ActionType, SystemType } from '../../../common/enums';
import { Action, uniqueActionId } from '../../../common/notice';
import type { Result } from '../../../common/result';
import { ConfigManager } from '../../core/config/config-manager';
import type { SignInParameter } from '../../server/sign-in/sign-in-parameter';
import { finishInBrowser, type SignInOperation } from './user-operation';

export interface SignInService extends SignInOperation {
  signin(parameter: SignInParameter): Promise<Result>;
}

/** Signs the user in to an account that the administrator has named: `accountId` in `actionParm`. */
export class SignInAction extends Action {
  override readonly titleId = 'action.title.sign-in';
  override readonly messageId = 'action.msg.sign-in';
  override readonly actionTitleId = 'action.actionTitle.sign-in';
  override actionName = ActionType.SignInAction;
  /** Its poster names the account too. */
  override uniqueId: string = ActionType.SignInAction;
  override os = true;
  /** Private: the action is stored as JSON. */
  readonly #service: SignInService;

  constructor(service: SignInService) {
    super();
    this.#service = service;
  }

  static getUniqueId(accountId: string): string {
    return uniqueActionId(ActionType.SignInAction, accountId);
  }

  async execute(): Promise<Result> {
    const { accountId } = this.actionParm;
    if (!accountId) return { success: false, error: 'accountId is not set' };
    // A configuration without `signIn` is treated like one with an empty list.
    const { signIn = [] } = ConfigManager.getInstance().getConfig();
    if (signIn.length === 0) {
      return { success: false, error: 'extra-conf.json does not exist or required fields are missing' };
    }
    const entry = signIn.find((each) => each.accountId === accountId);
    const name = `signIn info with accountId= ${accountId}`;
    if (!entry) return { success: false, error: `${name} not found in extra-conf.json` };
    const { hostUrl } = entry;
    if (!hostUrl) return { success: false, error: `${name} does not have hostUrl` };
    const parameter = {
      type: 'sso',
      hostUrl,
      systemType: SystemType.HVNEXUS,
      accountId: entry.accountId,
    } as const;
    // A failed start needs no check here: `finishInBrowser` returns it at once. After a good start
    // it allows the user 600,000 ms, ten minutes, then expires the session and reports that as the
    // error.
    const started = await this.#service.signin(parameter);
    return finishInBrowser(this.#service, started, 'action.sign-in.error.fail');
  }

  show(): Promise<void> {
    return this.#service.showPage();
  }
}
