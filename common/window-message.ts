import type { PartialConfiguration } from './configuration';
import type { Notice } from './notice';
import type { TokenMessage } from './token-message';

/** What the main process tells its windows on the channel "render", by sender. */
export interface WindowMessages {
  TokenManager: TokenMessage;
  ConfigManager: { type: 'Config'; event: 'Update'; config: PartialConfiguration };
  Menu: { type: 'I18n'; event: 'Update'; langCode: string };
  /** Only what has changed: `notices` are new, or take the place of those with their ids. */
  NotifyManager: { type: 'Notice'; event: 'Updated'; notices: Notice[]; removed: string[] };
  ActionManager: {
    type: 'Action';
    actionType: 'RunScriptsAction' | 'DLInstructionAction';
    data: { profileId?: string; tokenId?: string; certSpkiHash?: string; certId?: string };
  };
  /** The dashboard is to load anew. */
  AppContext: { type: 'Window'; event: 'Reload' };
  DeviceManager: { type: 'Device'; event: 'Expired'; userName?: string; deviceId: string };
  /** The web service has told anew who a user is. */
  UserInfoManager: { type: 'UserInfo'; event: 'Update' };
  AuthManager:
    | { type: 'OpenLink'; event: 'Failed'; url: string; error?: string }
    | { type: 'OpenLink'; event: 'Finish' };
  TncManager: { type: 'Tnc'; event: 'AcceptDecline'; tncAccepted: boolean };
}

/** How a sign-in in the browser ended, told on the channel "recv-sso". */
export interface SignInResult {
  success: boolean;
  error?: string;
  /** "SYNCUSER", "REAUTH", or anything else for a first sign-in. */
  useCase?: string;
}
