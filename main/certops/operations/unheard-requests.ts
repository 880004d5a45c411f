import { isWaiting } from '../../../common/cert-ops-result';
import type { HksEnrollRecord } from '../../../common/cert-profile';
import { EnrollStatus } from '../../../common/enums';
import { HksEnrollManager } from '../../server/records/hks-enroll-manager';

/**
 * Where somebody has to approve a request, he may do so also when its answer, and with it its id, got lost. It is the one
 * that is new on the web service's list.
 */

/** What is known of such a request. */
export interface Unheard {
  profileId: string;
  /** The ids of the profile's requests from before it was sent. */
  earlier: string[];
}

/** To be asked before the request is sent. Doesn't wait for the web service. */
export async function listEarlier(profileId: string): Promise<Unheard> {
  const known = await HksEnrollManager.getInstance()._getAll();
  const earlier = known.filter(({ certProfileId }) => certProfileId === profileId).map(({ id }) => id);
  return { profileId, earlier };
}

/** Nothing when several are new: some may be from other computers. */
export function findUnheard(
  { profileId, earlier }: Unheard,
  enrollments: readonly HksEnrollRecord[],
  isKnown: (enrollmentId: string) => boolean,
): HksEnrollRecord | undefined {
  const added = enrollments.filter(({ id, certProfileId, status }) => {
    const isOpen = isWaiting(status) || status === EnrollStatus.READY;
    return certProfileId === profileId && isOpen && !earlier.includes(id) && !isKnown(id);
  });
  return added.length === 1 ? added[0] : undefined;
}
