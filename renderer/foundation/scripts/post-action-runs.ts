import type { ScriptInfo } from '../../../common/cert-profile';
import type { PostActionOptions, PostActionRun } from '../../../common/post-action';
import { bridge } from '../bridge';
import { Misc } from '../misc';
import type { CertDto } from '../records/cert-dto';
import type { CertProfile } from '../records/cert-profile';

export enum PostActionStatus {
  IN_PROGRESS = 'in_progress',
  PENDING = 'pending',
  FAILED = 'failed',
  COMPLETED = 'completed',
  SUSPENDED = 'suspended',
}

/** A script or action that the user can run for a certificate. Those that the main process keeps have failed. */
export interface RunEntry extends PostActionRun {
  status?: PostActionStatus;
}

/** The failed runs of a token, by the certificate's SPKI hash. */
export async function getPostActionMap(tokenId: string): Promise<Map<string, RunEntry[]>> {
  const runs = (await bridge.invoke('postscripts', tokenId)) as PostActionRun[];
  const map = new Map<string, RunEntry[]>();
  for (const run of runs) map.set(run.certSpkiHash, [...(map.get(run.certSpkiHash) ?? []), run]);
  return map;
}

/** What a certificate profile wants to be run. */
export class ProfUtils {
  /** The scripts for this computer, or null when the profile has none at all. */
  static getRunScripts({ policy }: CertProfile): ScriptInfo[] | null {
    if (!policy.scriptData?.length) return null;
    const platform = currentPlatform();
    return policy.scriptData.filter(
      (script) => script.enabled === true && String(script.platform).toLowerCase() === platform,
    );
  }

  static actionRunToCache(profile: CertProfile, cert: CertDto): RunEntry[] | undefined {
    return ProfUtils.getRunScripts(profile)?.map(
      ({ id, name, version, extension, type, platform, body, args = [], options = {} }) => ({
        id,
        tokenId: cert.tokenId,
        certId: cert.id,
        certSpkiHash: cert.spkiHash,
        scriptInfo: { id, name, version, extension, type, platform, body, args },
        options: options as PostActionOptions,
        lastSeenError: '',
        status: PostActionStatus.SUSPENDED,
      }),
    );
  }
}

/** As scripts name it. */
export function currentPlatform(): string {
  if (Misc.isMac()) return 'mac';
  if (Misc.isWin()) return 'win';
  if (Misc.isLin()) return 'lin';
  throw new Error('Not supported platform');
}
