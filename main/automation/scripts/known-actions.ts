import { isDeepStrictEqual } from 'node:util';
import type { ScriptInfo } from '../../../common/cert-profile';
import { ProfileManager } from '../../server/records/profile-manager';
import { PostActionRunCache } from './post-action-run-cache';

/** Leaves out what one of the user's profiles wants to run exactly so, and what has failed and can be repeated. */
export async function findUnknown(actions: readonly ScriptInfo[]): Promise<ScriptInfo[]> {
  const profiles = await ProfileManager.getInstance().getAll(false, false);
  const scripts = profiles.flatMap(({ policy }) => policy.scriptData ?? []).filter(({ enabled }) => enabled);
  const failed = PostActionRunCache.getInstance().getAll();
  const known = [...scripts, ...failed.map(({ scriptInfo }) => scriptInfo)].map(whatRuns);
  return actions.filter((action) => !known.some((each) => isDeepStrictEqual(each, whatRuns(action))));
}

/** No signature covers the arguments, nor the extension, which chooses the program that reads the script. */
const whatRuns = ({ type, extension, platform, body, args = [] }: ScriptInfo) => [
  type,
  extension,
  platform,
  body,
  args,
];
