import { ActionType, NoticeType, TokenRegStatus } from '../../../common/enums';
import { Action } from '../../../common/notice';
import type { Result } from '../../../common/result';
import type { TextKey } from '../../../common/text-key';
import type { RegistrationOption } from '../../../common/token-results';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { t } from '../../locales';
import type { HVQREToken } from '../../token/kinds/hvqre-token';
import type { PackagedComponent } from '../../token/token-hooks';
import { TokenManager } from '../../token/token-manager';
import { TokenMgmtService } from '../../token/token-mgmt-service';
import { noticeSurface } from '../notices/notice-surface';
import { NotifyManager } from '../notices/notify-manager';

const log = Logger.getLogger('UpdateComponentAction');

export type UpdateActionName =
  | ActionType.UpdateHVLProviderAction
  | ActionType.UpdateHVLTokenAction
  | ActionType.UpdateQREProviderAction
  | ActionType.UpdateQRETokenAction;

interface Component {
  name: PackagedComponent;
  /** What its texts call it. */
  kind: 'provider' | 'token';
  getStatus(): Promise<TokenRegStatus | undefined>;
  register(option: RegistrationOption): Promise<Result>;
  /** Tells that the old version is gone and the new one not there. */
  failure?: { titleId: TextKey; messageId: TextKey };
}

const COMPONENTS: Record<UpdateActionName, Component> = {
  [ActionType.UpdateHVLProviderAction]: {
    name: 'hvlprovider',
    kind: 'provider',
    getStatus: async () => TokenManager.getInstance().getHVLToken()?.getRegistrationStatus(),
    register: (option) => TokenMgmtService.getInstance().registerProvider(option),
    failure: { titleId: 'notice.title.prov-upg-failed', messageId: 'notice.msg.prov-upg-failed' },
  },
  [ActionType.UpdateHVLTokenAction]: {
    name: 'hvltoken',
    kind: 'token',
    // The registration itself refuses what isn't outdated, and says why.
    getStatus: async () => TokenRegStatus.INSTALLED_OUTDATED,
    register: (option) => TokenMgmtService.getInstance().registerToken(option),
  },
  [ActionType.UpdateQREProviderAction]: {
    name: 'qreprovider',
    kind: 'provider',
    getStatus: () => getAgent().getRegistrationStatus(),
    register: (option) => getAgent().registerProvider(option),
    failure: { titleId: 'notice.title.qre-prov-upg-failed', messageId: 'notice.msg.qre-prov-upg-failed' },
  },
  [ActionType.UpdateQRETokenAction]: {
    name: 'qretoken',
    kind: 'token',
    getStatus: () => getAgent().getRegistrationStatus(),
    register: (option) => getAgent().registerToken(option),
    failure: { titleId: 'notice.title.qre-token-upg-failed', messageId: 'notice.msg.qre-token-upg-failed' },
  },
};

/** Brings what registers a key store with the operating system to the version that ships with the program. */
export class UpdateComponentAction extends Action {
  override os = true;

  constructor(actionName: UpdateActionName) {
    super();
    const { name } = COMPONENTS[actionName];
    this.actionName = actionName;
    this.uniqueId = actionName;
    this.titleId = `action.title.${name}-upgrade-required`;
    this.messageId = `action.msg.${name}-upgrade-required`;
    this.actionTitleId = `action.actionTitle.${name}-upgrade-required`;
  }

  async execute(): Promise<Result> {
    const component = COMPONENTS[this.actionName as UpdateActionName];
    try {
      const status = await component.getStatus();
      const mustGoFirst = status === TokenRegStatus.OUTDATED_REQ_CLEAN;
      if (status !== TokenRegStatus.INSTALLED_OUTDATED && !mustGoFirst) {
        log.info(`execute():${component.name} needs no update, status=${status}`);
        return { success: true, error: '' };
      }
      const { success, error } = await component.register(mustGoFirst ? 'remove_install' : 'upgrade');
      if (success) return { success, error: '' };
      log.error(`execute():${component.name}: ${error}`);
      return { success, error: error.trim() || (await this.explain(component, mustGoFirst)) };
    } catch (error) {
      log.error(`execute():${component.name}: ${Misc.getErrMsg(error)}`);
      return { success: false, error: Misc.getErrMsg(error) };
    }
  }

  private async explain({ name, kind, getStatus, failure }: Component, hadToGo: boolean): Promise<string> {
    if (hadToGo && (await getStatus()) === TokenRegStatus.OUTDATED_REQ_CLEAN) {
      return t(`action.upg-${kind}.error.unreg-fail`);
    }
    if (hadToGo && failure) {
      const messageParm = { version: await noticeSurface.getPackagedVersion(name) };
      // It takes this action's place: there is nothing left to upgrade.
      NotifyManager.notifyMessage({
        type: NoticeType.Notification,
        ...failure,
        messageParm,
        uniqueId: this.uniqueId,
      });
    }
    return t(`action.upg-${kind}.error.upg-fail`);
  }
}

function getAgent(): HVQREToken {
  const token = TokenManager.getInstance().getQREToken();
  if (!token) throw new Error(t('error.token-not-found'));
  return token;
}
