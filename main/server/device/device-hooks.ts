import type { IPCMessage } from '../../../common/ipc-message';
import type { UserInfo } from '../../../common/user-info';

/** A cache of the web service's records, as far as the registrations care for it. */
interface RecordCache {
  getAll(forceRefresh: boolean): Promise<unknown>;
}

/** What the registrations need of those who stand on them. */
export interface DeviceHooks {
  /** In the order in which they are refreshed. */
  recordCaches(): readonly RecordCache[];
  refreshUsers(): Promise<unknown>;
  /** From the cache alone. Throws when the user isn't there. */
  getCachedUser(userId: string): Promise<UserInfo>;
  /** Withdraws what the user was asked to do. */
  removeActions(userId: string): void;
  isDashboardOpen(): boolean;
  sendToWindows(message: IPCMessage<'DeviceManager'> | IPCMessage<'UserInfoManager'>): Promise<void>;
}

export let deviceHooks: DeviceHooks;

/** Called once at start. */
export function connectDeviceHooks(hooks: DeviceHooks): void {
  deviceHooks = hooks;
}
