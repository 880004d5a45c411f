import type { CertOpsResult } from '../cert-ops-result';
import type { CertProfileRecord, ProfileInstruction, ScriptInfo } from '../cert-profile';
import type { PostActionOptions, PostActionOutcome, PostActionParameter } from '../post-action';
import type { Command } from './command';

export interface ProfileCommands {
  /** One profile, or all by name. */
  certProfile: Command<
    { profileId?: string; forceRefresh?: boolean } | undefined,
    {
      certProfile?: CertProfileRecord;
      certProfiles: CertProfileRecord[];
      /** When the profiles were last read from the web service; text after a journey as JSON. */
      lastRefresh?: Date | string;
      /** "UnauthorizedError" when the web service no longer accepts the registration of this computer. */
      errorCode: string;
    }
  >;
  profileInstructions: Command<
    { profileId: string; deviceId?: string },
    { instructions: ProfileInstruction[] }
  >;

  enroll: Command<
    {
      operation: 'open' | 'close' | 'openTnc' | 'enroll';
      profileId: string;
      tokenId: string;
      csr: string;
      /** JSON text of a list of pairs: what the user typed, by field id. */
      nvp: string;
      tncAccepted: boolean;
    },
    OperationMembers
  >;
  renew: Command<
    RepeatParameter<'renew'> & { csr: string; nvp?: string; tncAccepted: boolean },
    OperationMembers
  >;
  recover: Command<RepeatParameter<'recover'>, OperationMembers>;
  resume: Command<RepeatParameter<'resume'>, OperationMembers>;

  /** Runs the follow-up actions of a certificate again. */
  postactions: Command<
    { tokenId: string; certId: string; actionParams: PostActionParameter[]; options?: PostActionOptions },
    { results: PostActionOutcome[] }
  >;
  /** The older form for one script. */
  postscript: Command<{
    tokenId: string;
    certId: string;
    scriptConfig: ScriptInfo;
    options?: PostActionOptions;
  }>;
}

/** `hksCertId` is the id of the web service's record of the certificate. */
interface RepeatParameter<Operation extends string> {
  operation: 'open' | 'close' | Operation;
  profileId: string;
  tokenId: string;
  hksCertId: string;
}

/** Opening and closing windows has no result. */
interface OperationMembers {
  result?: CertOpsResult;
}
