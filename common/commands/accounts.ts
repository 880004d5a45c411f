import type { DeviceSetting } from '../device-setting';
import type { UserInfo } from '../user-info';
import type { Command } from './command';

export interface AccountCommands {
  signin: Command<
    {
      type: 'sso';
      hostUrl: string;
      systemType?: string;
      accountId: string;
      domain?: string;
    },
    SignInMembers
  >;
  syncUser: Command<{ userId: string }, SignInMembers>;
  signOut: Command<{ userId: string }>;
  userInfo: Command<{ forceRefresh?: boolean } | undefined, { userInfos: UserInfo[] }>;
  /** The registrations of this computer that can be used now. `tokenId` names the token with their keys. */
  deviceSetting: Command<undefined, { deviceSettings: DeviceSetting[]; tokenId: string }>;
  /** A page asks for it, and nothing in the program answers. */
  clientPolicy: Command<undefined, { clientPolicies: ClientPolicyRecord[] }>;
}

export interface ClientPolicyRecord {
  id: string;
  name: string;
  version: string;
  valid: boolean;
  accountId: string;
  autoUpdate: boolean;
  createdAt: string;
  updatedAt: string;
}

interface SignInMembers {
  /** Where to sign in, when the browser couldn't be opened there. */
  url?: string;
}
