/*
 * Runs the work of one operation and gives back the same result object that the caller passed in,
 * with the message of a failure in its `error`.
 */
import type { CertOpsResult } from '../../../common/cert-ops-result';
import { Logger } from '../../core/logger';
import { endRecovery } from './begun-recoveries';
import { getErrorMessage } from './error-message';

const log = Logger.getLogger('CertOpsBase');

/** Never throws: whatever goes wrong in `work` stands in the result. */
export async function reportIn(result: CertOpsResult, work: () => Promise<void>): Promise<CertOpsResult> {
  try {
    await work();
    // `work` reports by changing `result`, so its success can only be read afterwards.
    if (result.success) endRecovery(result.enrollmentId);
  } catch (error) {
    result.error = getErrorMessage(error);
    log.error(`${result.type}():${result.error}`);
  }
  return result;
}
