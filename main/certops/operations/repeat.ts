/*
 * Does what operations on an existing certificate share at their start: it finds the token, starts
 * a result and loads the profile, then hands all three to `work`, whose result it returns.
 */
import type { CertOpsResult } from '../../../common/cert-ops-result';
import type { CertProfileRecord } from '../../../common/cert-profile';
import { ProfileManager } from '../../server/records/profile-manager';
import type { BaseToken } from '../../token/base-token';
import { TokenManager } from '../../token/token-manager';
import { type OperationType, type RepeatChoice, startResult } from '../types';

export interface Chosen {
  token: BaseToken;
  profile: CertProfileRecord;
  result: CertOpsResult;
}

/** How each operation on an earlier certificate begins. Throws when there is no such token. */
export async function repeat(
  type: Exclude<OperationType, 'enroll'>,
  { tokenId, profileId }: RepeatChoice,
  work: (chosen: Chosen) => Promise<CertOpsResult>,
): Promise<CertOpsResult> {
  const token = TokenManager.getInstance().getToken(tokenId);
  const result = startResult(type, tokenId);
  const profile = await ProfileManager.getInstance().get(profileId);
  // Unlike a missing token, a missing profile doesn't throw: the caller gets the started result
  // with its error set, and `work` isn't called.
  if (!profile) return { ...result, error: `Failed to get profile by id ${profileId}` };
  return work({ token, profile, result });
}
