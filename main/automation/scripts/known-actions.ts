import { isDeepStrictEqual } from 'node:util';
import type { ScriptInfo } from '../../../common/cert-profile';
import { ProfileManager } from '../../server/records/profile-manager';
import { PostActionRunCache } from './post-action-run-cache';

/** Whether one of the user's profiles wants exactly this to run, or it has failed before and can be repeated. */
export async function isKnownAction(action: ScriptInfo): Promise<boolean> {
  const profiles = await ProfileManager.getInstance().getAll(false, false);
  const scripts = profiles.flatMap(({ policy }) => policy.scriptData ?? []).filter(({ enabled }) => enabled);
  const failed = PostActionRunCache.getInstance().getAll();
  const known = [...scripts, ...failed.map(({ scriptInfo }) => scriptInfo)];
  return known.some((each) => isDeepStrictEqual(whatRuns(each), whatRuns(action)));
}

/** No signature covers the arguments, nor the extension, which chooses the program that reads the script. */
const whatRuns = ({ type, extension, platform, body, args = [] }: ScriptInfo) => [
  type,
  extension,
  platform,
  body,
  args,
];
