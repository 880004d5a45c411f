import type { UserInfo } from '../../../../common/user-info';
import type { AccountRecord, AuthConfigRecord } from '../../../../common/web-service';
import { HkwWebClient } from '../../client/hkw-web-client';
import { readMerged, readOne } from './clients';

export type KnownUser = UserInfo & { id: string };

/** How the people of an account sign in. Needs no registration. */
export async function getAllAuthConfigs(
  hostUrl: string,
  systemType: string,
  accountId: string,
): Promise<AuthConfigRecord[]> {
  return new HkwWebClient(hostUrl).authConfig.getAllAuthConfigs(systemType, accountId);
}

export async function getAuthConfig(hostUrl: string, id: string): Promise<AuthConfigRecord | undefined> {
  return new HkwWebClient(hostUrl).authConfig.getAuthConfigById(id);
}

export async function getAccount(id: string, deviceId?: string): Promise<AccountRecord> {
  const account = await readOne(deviceId, (client) => client.account.getAccount(id));
  if (!account) throw new Error(`getAccount():Failed to get account from HKW-Web id ${id}`);
  return account;
}

export async function getAllAccounts(): Promise<AccountRecord[]> {
  return readMerged((client) => client.account.getAllAccounts());
}

export async function getUserInfo(deviceId: string): Promise<KnownUser> {
  const user = await readUser(await HkwWebClient.fromDeviceId(deviceId));
  if (!user) throw new Error(`getUserInfo():Failed to get the user info for device id ${deviceId}`);
  return user;
}

/** Who is registered twice comes twice. */
export async function getAllUserInfos(): Promise<KnownUser[]> {
  const users: KnownUser[] = [];
  for (const client of await HkwWebClient.getAll()) {
    const user = await readUser(client);
    if (user) users.push(user);
  }
  return users;
}

/** Asks itself whether the service works. */
async function readUser(client: HkwWebClient | undefined): Promise<KnownUser | undefined> {
  if (!client?.deviceId) return undefined;
  const user = await client.userInfo.get();
  return user?.id ? Object.assign(user, { id: user.id, deviceId: client.deviceId }) : undefined;
}
