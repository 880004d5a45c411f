/*
 * Registers or updates four packaged components, driven by one table. The constructor takes an
 * action's texts and notice id from `COMPONENTS`; `execute` finds the same entry again by
 * `actionName`, reads the status, derives the option from it and starts the registration. An entry
 * with `update` is a first registration and goes through `toRegister`, one without goes through
 * `toUpdate`. If the registration fails without a message, `explain` supplies one and may post a
 * notice in the action's place.
 */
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

/**
 * The keys of `COMPONENTS`. A new member here doesn't compile until the table has an entry for it.
 */
export type ComponentActionName =
  | ActionType.RegisterHVLProviderAction
  | ActionType.RegisterHVLTokenAction
  | ActionType.UpdateHVLProviderAction
  | ActionType.UpdateHVLTokenAction
  | ActionType.UpdateQREProviderAction
  | ActionType.UpdateQRETokenAction;

interface ComponentTexts {
  title: TextKey;
  message: TextKey;
  button: TextKey;
  /** For failures that the installer doesn't explain: the old version has stayed, or the new one hasn't come. */
  notRemoved: TextKey;
  notInstalled: TextKey;
}

interface Component {
  name: PackagedComponent;
  texts: ComponentTexts;
  /**
   * Read before the registration and, in some cases, again by `explain` after it has failed. That
   * method takes the function off its component, so an implementation must not use `this`.
   */
  getStatus(): Promise<TokenRegStatus | undefined>;
  register(option: RegistrationOption): Promise<Result>;
  /** Tells that the old version is gone and the new one not there. */
  failure?: { titleId: TextKey; messageId: TextKey };
  /** Of a first registration: the update of the same component. Of both, one notice stands at a time. */
  update?: ActionType;
}

/**
 * Shared by the first registration and the update, which add their own texts in `COMPONENTS`.
 */
const HVL_PROVIDER: Omit<Component, 'texts'> = {
  name: 'hvlprovider',
  // Gives undefined when there is no HVL token. `toRegister` then still answers 'register', while
  // `toUpdate` finds nothing to do.
  getStatus: async () => TokenManager.getInstance().getHVLToken()?.getRegistrationStatus(),
  register: (option) => TokenMgmtService.getInstance().registerProvider(option),
};

/**
 * With its fixed status, a first registration passes 'register' and an update 'upgrade'. The
 * status never calls for a removal, so `explain` gives `notInstalled` for this component and posts
 * nothing.
 */
const HVL_TOKEN: Omit<Component, 'texts'> = {
  name: 'hvltoken',
  // The registration itself refuses what isn't outdated, and says why.
  getStatus: async () => TokenRegStatus.INSTALLED_OUTDATED,
  register: (option) => TokenMgmtService.getInstance().registerToken(option),
};

/**
 * Leave `update` out of the entries for updates: its mere presence makes `execute` treat an entry
 * as a first registration.
 */
const COMPONENTS: Record<ComponentActionName, Component> = {
  [ActionType.RegisterHVLProviderAction]: {
    ...HVL_PROVIDER,
    texts: {
      title: 'action.title.hvlprovider-register-required',
      message: 'action.msg.hvlprovider-register-required',
      button: 'action.actionTitle.hvlprovider-register-required',
      notRemoved: 'action.upg-provider.error.unreg-fail',
      notInstalled: 'action.reg-provider.error.reg-fail',
    },
    update: ActionType.UpdateHVLProviderAction,
    failure: { titleId: 'notice.title.prov-reg-failed', messageId: 'notice.msg.prov-reg-failed' },
  },
  [ActionType.RegisterHVLTokenAction]: {
    ...HVL_TOKEN,
    texts: {
      title: 'action.title.hvltoken-register-required',
      message: 'action.msg.hvltoken-register-required',
      button: 'action.actionTitle.hvltoken-register-required',
      notRemoved: 'action.upg-token.error.unreg-fail',
      notInstalled: 'action.reg-token.error.reg-fail',
    },
    update: ActionType.UpdateHVLTokenAction,
  },
  [ActionType.UpdateHVLProviderAction]: {
    ...HVL_PROVIDER,
    texts: {
      title: 'action.title.hvlprovider-upgrade-required',
      message: 'action.msg.hvlprovider-upgrade-required',
      button: 'action.actionTitle.hvlprovider-upgrade-required',
      notRemoved: 'action.upg-provider.error.unreg-fail',
      notInstalled: 'action.upg-provider.error.upg-fail',
    },
    failure: { titleId: 'notice.title.prov-upg-failed', messageId: 'notice.msg.prov-upg-failed' },
  },
  [ActionType.UpdateHVLTokenAction]: {
    ...HVL_TOKEN,
    texts: {
      title: 'action.title.hvltoken-upgrade-required',
      message: 'action.msg.hvltoken-upgrade-required',
      button: 'action.actionTitle.hvltoken-upgrade-required',
      notRemoved: 'action.upg-token.error.unreg-fail',
      notInstalled: 'action.upg-token.error.upg-fail',
    },
  },
  [ActionType.UpdateQREProviderAction]: {
    name: 'qreprovider',
    texts: {
      title: 'action.title.qreprovider-upgrade-required',
      message: 'action.msg.qreprovider-upgrade-required',
      button: 'action.actionTitle.qreprovider-upgrade-required',
      notRemoved: 'action.upg-provider.error.unreg-fail',
      notInstalled: 'action.upg-provider.error.upg-fail',
    },
    // The token is looked up at each call, not when the table is built on loading. If it is
    // missing, the error arises inside the `try` of `execute` and becomes a failed result.
    getStatus: () => getAgent().getRegistrationStatus(),
    register: (option) => getAgent().registerProvider(option),
    failure: { titleId: 'notice.title.qre-prov-upg-failed', messageId: 'notice.msg.qre-prov-upg-failed' },
  },
  [ActionType.UpdateQRETokenAction]: {
    name: 'qretoken',
    texts: {
      title: 'action.title.qretoken-upgrade-required',
      message: 'action.msg.qretoken-upgrade-required',
      button: 'action.actionTitle.qretoken-upgrade-required',
      notRemoved: 'action.upg-token.error.unreg-fail',
      notInstalled: 'action.upg-token.error.upg-fail',
    },
    getStatus: () => getAgent().getRegistrationStatus(),
    register: (option) => getAgent().registerToken(option),
    failure: { titleId: 'notice.title.qre-token-upg-failed', messageId: 'notice.msg.qre-token-upg-failed' },
  },
};

/** Registers a key store with the operating system, with what ships with the program, or brings that up to date. */
export class UpdateComponentAction extends Action {
  override os = true;

  constructor(actionName: ComponentActionName) {
    super();
    const { texts, update } = COMPONENTS[actionName];
    this.actionName = actionName;
    // `RegisterHVLTokenAction`, for example, gets the id `UpdateHVLTokenAction`, which the update
    // has as well.
    this.uniqueId = update ?? actionName;
    this.titleId = texts.title;
    this.messageId = texts.message;
    this.actionTitleId = texts.button;
  }

  async execute(): Promise<Result> {
    // The cast holds because the constructor has set `actionName` to a key of the table. Assigning
    // another name later would break the lookup.
    const component = COMPONENTS[this.actionName as ComponentActionName];
    try {
      const status = await component.getStatus();
      const option = component.update ? toRegister(status) : toUpdate(status);
      // Having nothing to do counts as success, so an action whose component has been brought up
      // to date meanwhile ends without an error.
      if (!option) {
        log.info(`execute():${component.name} is up to date, status=${status}`);
        return { success: true, error: '' };
      }
      const { success, error } = await component.register(option);
      if (success) return { success, error: '' };
      log.error(`execute():${component.name}: ${error}`);
      // The installer's own message takes precedence. `explain` runs just for an empty or blank
      // one, and gets the status from before the attempt, since the attempt may have changed it.
      return { success, error: error.trim() || (await this.explain(component, status)) };
    } catch (error) {
      log.error(`execute():${component.name}: ${Misc.getErrMsg(error)}`);
      return { success: false, error: Misc.getErrMsg(error) };
    }
  }

  /**
   * Tells how far a failed registration got, from the status before and after. If it was
   * OUTDATED_REQ_CLEAN and still is, the old version has stayed: `notRemoved`. If it has changed
   * since, the old version is gone, so the notice in `failure`, where there is one, is posted and
   * the text is `notInstalled`. With any other earlier status the text is `notInstalled` too,
   * without a second query.
   */
  private async explain(
    { name, texts, getStatus, failure }: Component,
    earlier: TokenRegStatus | undefined,
  ): Promise<string> {
    const hadToGo = earlier === TokenRegStatus.OUTDATED_REQ_CLEAN;
    if (hadToGo && (await getStatus()) === earlier) return t(texts.notRemoved);
    if (hadToGo && failure) {
      const messageParm = { version: await noticeSurface.getPackagedVersion(name) };
      // It takes this action's place: from now on the token's page is the place to go.
      NotifyManager.notifyMessage({
        type: NoticeType.Notification,
        ...failure,
        messageParm,
        uniqueId: this.uniqueId,
      });
    }
    return t(texts.notInstalled);
  }
}

/**
 * An unknown status leads to a registration too; the latest version alone stops it.
 */
function toRegister(status: TokenRegStatus | undefined): RegistrationOption | undefined {
  return status === TokenRegStatus.INSTALLED_LATEST ? undefined : 'register';
}

/**
 * Two statuses lead to an update. Any other, undefined included, gives undefined, which `execute`
 * takes for up to date.
 */
function toUpdate(status: TokenRegStatus | undefined): RegistrationOption | undefined {
  if (status === TokenRegStatus.OUTDATED_REQ_CLEAN) return 'remove_install';
  return status === TokenRegStatus.INSTALLED_OUTDATED ? 'upgrade' : undefined;
}

/**
 * Throws when there is no QRE token, so the table's functions can call methods on the result
 * directly.
 */
function getAgent(): HVQREToken {
  const token = TokenManager.getInstance().getQREToken();
  if (!token) throw new Error(t('error.token-not-found'));
  return token;
}
