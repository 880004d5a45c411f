import { isWaitingForApproval } from '../../../common/cert-ops-result';
import type { ScriptInfo } from '../../../common/cert-profile';
import type { CommandParameter, CommandReply } from '../../../common/commands';
import type { PostActionOptions } from '../../../common/post-action';
import { toCertProfile } from '../records/cert-profile';
import type { CommandRunner } from './command-runner';
import { IPCException } from './ipc-exception';

type Operation<Name extends 'enroll' | 'renew' | 'recover' | 'resume'> = CommandParameter<Name>['operation'];

/** Certificate profiles, and what is done by them. Operations that open or close a window have no result. */
export const profileCalls = (commands: CommandRunner) => ({
  async certProfile(profileId: string, forceRefresh = false) {
    const parameter = { profileId, forceRefresh };
    const { certProfile } = await commands.run('certProfile', 'certProfile', parameter);
    return certProfile && toCertProfile(certProfile);
  },

  async certProfiles(forceRefresh = false) {
    const reply = await commands.run('certProfiles', 'certProfile', { forceRefresh });
    const lastRefresh = reply.lastRefresh ? new Date(reply.lastRefresh) : undefined;
    return { profiles: reply.certProfiles.map(toCertProfile), lastRefresh };
  },

  async profileInstructions(profileId: string, deviceId?: string) {
    const parameter = { profileId, deviceId };
    return (await commands.run('profileInstructions', 'profileInstructions', parameter)).instructions;
  },

  /** `nvp` holds what the user typed, by field id. */
  async enroll(
    operation: Operation<'enroll'>,
    profileId: string,
    tokenId = '',
    csr = '',
    nvp?: ReadonlyMap<string, string>,
    tncAccepted = false,
  ) {
    const parameter = { operation, profileId, tokenId, csr, nvp: toPairs(nvp), tncAccepted };
    return readResult('enroll', await commands.exchange('enroll', 'enroll', parameter));
  },

  async renew(
    operation: Operation<'renew'>,
    profileId: string,
    tokenId: string,
    hksCertId: string,
    csr = '',
    nvp?: ReadonlyMap<string, string>,
    tncAccepted = false,
  ) {
    const pairs = nvp && toPairs(nvp);
    const parameter = { operation, profileId, tokenId, hksCertId, csr, tncAccepted, nvp: pairs };
    return readResult('renew', await commands.exchange('renew', 'renew', parameter));
  },

  async recover(operation: Operation<'recover'>, profileId: string, tokenId: string, hksCertId: string) {
    return (await commands.run('recover', 'recover', { operation, profileId, tokenId, hksCertId })).result;
  },

  async resume(operation: Operation<'resume'>, profileId: string, tokenId: string, hksCertId: string) {
    return (await commands.run('resume', 'resume', { operation, profileId, tokenId, hksCertId })).result;
  },

  postscript: (tokenId: string, certId: string, scriptConfig: ScriptInfo, options?: PostActionOptions) =>
    commands.run('postscript', 'postscript', { tokenId, certId, scriptConfig, options }),
});

/** A request that somebody has to approve first is no failure. */
function readResult(where: string, { success, error, result }: CommandReply<'enroll' | 'renew'>) {
  if (success || (result && isWaitingForApproval(result))) return result;
  throw new IPCException(where, error ?? '');
}

const toPairs = (map: ReadonlyMap<string, string> = new Map()) => JSON.stringify([...map]);
