import { mkdtempSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, join } from 'node:path';
import type { AuthSetting } from '../../common/device-setting';
import { createCryptoki } from '../../companions/hvswkeystore';
import { softwareKeyStore } from '../../companions/hvswkeystore/settings';
import { parseOptions } from '../../companions/hvtlsclient/options';
import { request } from '../../companions/hvtlsclient/request';
import { type CmdResponse, type ProgramCommand, ShellExec } from '../../main/core/shell-exec';
import type { DeviceToken } from '../../main/token/kinds/device-token';
import { TokenManager } from '../../main/token/token-manager';
import type { Cryptoki } from '../../platform/cryptoki/types';
import { type RunningWorld, startWorld } from '../world';
import { openDeviceToken } from './device-token';

/** The TLS client, without a process for each call: those took nearly all the time of the tests. */
async function playTlsClient([, ...args]: ProgramCommand): Promise<CmdResponse> {
  try {
    return { success: true, error: '', stdout: JSON.stringify(await request(parseOptions(args))), code: 0 };
  } catch (error) {
    return { success: false, error: (error as Error).message, stdout: '', code: 1 };
  }
}

const shell = ShellExec.getInstance();
const runCmd = shell.runCmd.bind(shell);
shell.runCmd = (command, options) =>
  typeof command !== 'string' && basename(command[0]) === 'hvtlsclient'
    ? playTlsClient(command)
    : runCmd(command, options);

/** The web service, where the TLS client finds it. */
export async function startService(): Promise<RunningWorld> {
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
