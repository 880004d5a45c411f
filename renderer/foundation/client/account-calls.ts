import { UserInfo } from '../../../common/user-info';
import { CertDto } from '../records/cert-dto';
import type { CommandRunner } from './command-runner';

/** Users and the registrations of this computer. */
export const accountCalls = (commands: CommandRunner) => ({
  /** The answer has a `url` when the browser couldn't be opened. */
  signin: (
    type: 'sso',
    hostUrl: string,
    systemType: string | undefined,
    accountId: string,
    domain?: string,
  ) => commands.run('signin', 'signin', { type, hostUrl, systemType, accountId, domain }),

  /** The answer has a `url` when the browser couldn't be opened. */
  syncUser: (userId: string) => commands.run('syncUser', 'syncUser', { userId }),

  signOut: (userId: string) => commands.run('signOut', 'signOut', { userId }),

  async getUserInfos() {
    const { userInfos } = await commands.run('getUserInfos', 'userInfo');
    return userInfos.map((record) => UserInfo.cast(record));
  },

  /** The registrations of this computer that can be used now. */
  async deviceSetting() {
    const { deviceSettings, tokenId } = await commands.run('deviceSetting', 'deviceSetting');
    return deviceSettings.map((setting) => ({ ...setting, cert: new CertDto({ ...setting.cert, tokenId }) }));
  },

  /** The main process doesn't know this command, so it always fails. */
  async clientPolicies() {
    return (await commands.run('clientPolicies', 'clientPolicy')).clientPolicies;
  },
});
