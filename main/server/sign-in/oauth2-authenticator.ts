import { randomUUID } from 'node:crypto';
import { type AuthSetting, OAuth2InitType } from '../../../common/device-setting';
import { ActionType, SystemType } from '../../../common/enums';
import { uniqueActionId } from '../../../common/notice';
import type { Result } from '../../../common/result';
import type { AuthConfigRecord, OAuth2Config, SignInProof } from '../../../common/web-service';
import { desktop } from '../../../platform/desktop';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { notices } from '../../core/notices';
import { t } from '../../locales';
import { DeviceManager } from '../device/device-manager';
import { IdentityProvider } from './identity-provider';
import type { SignInParameter } from './sign-in-parameter';

const log = Logger.getLogger('OAuth2Authenticator');

export interface SignInStart extends Result {
  /** Where to sign in, when the browser couldn't be opened there. */
  url?: string;
}

/** One sign-in, from the start in the browser to the browser's answer. */
export class OAuth2Authenticator {
  /** Comes back with the browser's answer, and shows that it belongs to this sign-in. */
  readonly state = randomUUID();
  private provider?: IdentityProvider;
  private setting?: AuthSetting;
  private page = '';

  /** Throws a text for the user when the parameter is incomplete. */
  constructor(readonly parameter: SignInParameter) {
    const { useCase = 'NEW', currentDeviceId, userId, accountId } = parameter;
    if (useCase === 'REAUTH' && !currentDeviceId) {
      throw new Error(`currentDeviceId is required for useCase=${useCase}`);
    }
    if (useCase === 'SYNCUSER' && !userId) throw new Error(`userId is required for useCase=${useCase}`);
    if (!accountId) throw new Error('Undefined account ID');
  }

  /** Opens the page of the identity provider. */
  async signin(): Promise<SignInStart> {
    const { hostUrl } = this.parameter;
    const config = await this.findConfig();
    // Codes and tokens travel by TLS (RFC 6749), unless the web service itself does without.
    this.provider = await IdentityProvider.find(config.oauth2Config, new URL(hostUrl).protocol === 'http:');
    this.setting = toSetting(config);
    this.page = await this.provider.authorizationUrl(this.setting.oauth2setting.scope, this.state);
    log.info(`signin():host=${hostUrl}, initType=${config.oauth2Config.initType}`);
    return this.openPage();
  }

  async openPage(): Promise<SignInStart> {
    try {
      await desktop().openExternal(this.page);
      return { success: true, error: '' };
    } catch (error) {
      return { success: false, error: Misc.getErrMsg(error), url: this.page };
    }
  }

  isAnsweredBy({ searchParams }: URL): boolean {
    return searchParams.get('state') === this.state;
  }

  /** Takes its answer to the web service, which registers this computer or confirms the user. */
  async callback(url: URL): Promise<Result> {
    const authSetting = this.setting!;
    const proof = await this.prove(url, authSetting.oauth2setting.initType);
    const { hostUrl, useCase, currentDeviceId: previousDeviceId, userId = '' } = this.parameter;
    const manager = DeviceManager.getInstance();
    const { success, error } =
      useCase === 'SYNCUSER'
        ? await manager.syncUser({ hostUrl, userId, ...proof })
        : await manager.register({ hostUrl, authSetting, previousDeviceId, ...proof });
    if (!success) return { success, error: error || t('error.auth.unknown-error') };
    const { extAcctId } = authSetting;
    if (extAcctId) notices.removeUnique(uniqueActionId(ActionType.SignInAction, extAcctId));
    return { success, error: '' };
  }

  private async findConfig(): Promise<AuthConfigRecord & { oauth2Config: OAuth2Config }> {
    const { hostUrl, systemType = SystemType.HVNEXUS, accountId = '' } = this.parameter;
    const configs = await DeviceManager.getInstance().getAllAuthConfigs(hostUrl, systemType, accountId);
    const [config, ...others] = configs;
    if (!config) throw new Error(t('error.auth.auth-config-not-found', { accountId }));
    if (others.length > 0) throw new Error(t('error.auth.multiple-configs-not-supported'));
    const { oauth2Config } = config;
    if (!oauth2Config) throw new Error(t('error.auth.oauth2-config-not-found'));
    return { ...config, oauth2Config };
  }

  private async prove(url: URL, initType: OAuth2InitType): Promise<SignInProof> {
    const provider = this.provider!;
    switch (initType) {
      case OAuth2InitType.CLIENT:
        return { accessToken: await provider.redeem(url, this.state) };
      case OAuth2InitType.HYBRID: {
        const authorizationCode = url.searchParams.get('code');
        if (!authorizationCode) throw new Error(t('error.auth.undefined-auth-code'));
        return {
          oauth2HybridRequest: { authorizationCode, state: this.state, codeVerifier: provider.codeVerifier },
        };
      }
      default:
        throw new Error(`Not supported initType=${initType}`);
    }
  }
}

/** What a registration keeps of the configuration. The client's secret isn't among it. */
function toSetting({
  oauth2Config,
  ...config
}: AuthConfigRecord & { oauth2Config: OAuth2Config }): AuthSetting {
  const { id, authType: type, accountId, extAcctId, systemType, clientAuthHost } = config;
  const now = new Date().toISOString();
  return {
    ...{ id, type, accountId, extAcctId, systemType, clientAuthHost },
    oauth2setting: {
      id: oauth2Config.id,
      name: oauth2Config.name,
      scope: oauth2Config.scope.replaceAll(',', ' '),
      clientId: oauth2Config.clientId,
      grantType: oauth2Config.grantType,
      initType: oauth2Config.initType,
      withPkce: oauth2Config.withPkce,
      issuer: oauth2Config.issuer,
      useDiscovery: oauth2Config.useDiscovery,
      authorizationEndpoint: oauth2Config.authorizationEndpoint,
      tokenEndpoint: oauth2Config.tokenEndpoint,
      userinfoEndpoint: oauth2Config.userinfoEndpoint,
      jwksUri: oauth2Config.jwksUri,
      redirectUri: oauth2Config.redirectUri,
      initiateUri: oauth2Config.initiateUri,
    },
    createdAt: now,
    updatedAt: now,
  };
}
