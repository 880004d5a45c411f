import { mkdtempSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { AuthSetting } from '../../common/device-setting';
import { createCryptoki } from '../../companions/hvswkeystore';
import { softwareKeyStore } from '../../companions/hvswkeystore/settings';
import type { DeviceToken } from '../../main/token/kinds/device-token';
import { TokenManager } from '../../main/token/token-manager';
import type { Cryptoki } from '../../platform/cryptoki/types';
import { type RunningWorld, startWorld } from '../world';
import { buildCompanions } from './companions';
import { openDeviceToken } from './device-token';

/** What a computer needs to register: the web service, and the TLS client that finds it in `library-folder`. */
export async function startService(): Promise<RunningWorld> {
  await buildCompanions();
  const world = await startWorld({ folder: mkdtempSync(join(homedir(), 'world-')) });
  process.env.HVTLSCLIENT_PORT = String(world.tlsPort);
  process.env.NODE_EXTRA_CA_CERTS = world.caFile;
  return world;
}

/** Gives the program the device token that lies in `folder`, as a start of the program would. */
export async function startComputer(
  folder = softwareKeyStore().folder,
  watch: (library: Cryptoki) => Cryptoki = (library) => library,
): Promise<DeviceToken> {
  const settings = { ...softwareKeyStore(), folder };
  const token = await openDeviceToken(watch(createCryptoki('hvswkeystore.dylib', () => settings)));
  TokenManager.getInstance().deviceToken = token;
  return token;
}

/** What a registration needs of the person who has just signed in. */
export function signInAs(world: RunningWorld, userName: string) {
  const person = world.state.people.find((each) => each.userName === userName);
  if (!person) throw new Error(`Nobody is called ${userName}`);
  const {
    id,
    authType: type,
    accountId,
    extAcctId,
    systemType,
    clientAuthHost,
  } = world.state.authConfigs[0]!;
  const now = new Date().toISOString();
  const authSetting = { id, type, accountId, extAcctId, systemType, clientAuthHost } as AuthSetting;
  return {
    hostUrl: world.address,
    accessToken: world.signIns.grantToken(person),
    authSetting: { ...authSetting, createdAt: now, updatedAt: now },
  };
}
