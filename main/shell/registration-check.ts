import { ActionType, NoticeType, TokenRegStatus } from '../../common/enums';
import { NotifyManager } from '../automation/notices/notify-manager';
import { Logger } from '../core/logger';
import { Misc } from '../core/misc';
import { notices } from '../core/notices';
import type { HVLToken } from '../token/kinds/hvl-token';
import type { PackagedComponent } from '../token/token-hooks';
import { TokenManager } from '../token/token-manager';
import { AppContext } from './app-context';

/** At each start: what registers the key stores with the operating system may have become outdated. */

const log = Logger.getLogger('Main');

const OLDER_PROVIDER = 'older-prov-exists';

export async function checkKeyStoreRegistration(): Promise<void> {
  const token = TokenManager.getInstance().getHVLToken();
  if (!token) return;
  const isWin = Misc.isWin();
  const action = isWin ? ActionType.UpdateHVLProviderAction : ActionType.UpdateHVLTokenAction;
  const status = await token.getRegistrationStatus();
  switch (status) {
    case TokenRegStatus.INSTALLED_OUTDATED:
    case TokenRegStatus.OUTDATED_REQ_CLEAN:
      await offerUpdate(action, isWin ? 'hvlprovider' : 'hvltoken', status);
      notices.removeUnique(OLDER_PROVIDER);
      synchronize(token);
      break;
    case TokenRegStatus.INSTALLED_LATEST:
      notices.removeUnique(action);
      await tellOfOlderProviders(token);
      synchronize(token);
      break;
    case TokenRegStatus.NOT_INSTALLED:
      notices.removeUnique(OLDER_PROVIDER);
      break;
    case TokenRegStatus.UNKNOWN:
      break;
  }
}

export async function checkAgentRegistration(): Promise<void> {
  const token = TokenManager.getInstance().getQREToken();
  if (!token) return;
  const isWin = Misc.isWin();
  const action = isWin ? ActionType.UpdateQREProviderAction : ActionType.UpdateQRETokenAction;
  const status = await token.getRegistrationStatus();
  if (status === TokenRegStatus.INSTALLED_OUTDATED) {
    await offerUpdate(action, isWin ? 'qreprovider' : 'qretoken', status);
  } else if (status === TokenRegStatus.INSTALLED_LATEST) {
    notices.removeUnique(action);
  }
}

async function offerUpdate(
  name: ActionType,
  component: PackagedComponent,
  status: TokenRegStatus,
): Promise<void> {
  const version = await AppContext.getInstance().getPackagedVersion(component);
  const action = notices.createAction(name);
  action.messageParm = { version };
  action.actionTitleParm = { version };
  if (status === TokenRegStatus.OUTDATED_REQ_CLEAN) {
    action.messageId = 'action.msg.hvlprov-unreg-upg-req';
    action.actionTitleId = 'action.actionTitle.hvlprov-unreg-upg-req';
  }
  notices.post(action);
}

async function tellOfOlderProviders(token: HVLToken): Promise<void> {
  if ((await token.getInstalledProvVersions()).length <= 1) {
    notices.removeUnique(OLDER_PROVIDER);
    return;
  }
  NotifyManager.notifyMessage({
    type: NoticeType.Notification,
    titleId: 'notice.title.older-prov-exists',
    messageId: 'notice.msg.older-prov-exists',
    uniqueId: OLDER_PROVIDER,
  });
}

/** Nobody waits until the system has looked anew at what the key store holds. */
function synchronize(token: HVLToken): void {
  token.postActions().then(
    ({ success, error }) => success || log.error(`Failed to sync certificates: ${error}`),
    (error) => log.error(`Failed to sync certificates (rejected): ${error}`),
  );
}
