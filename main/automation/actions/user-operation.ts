import { ActionStatus } from '../../../common/enums';
import type { Result } from '../../../common/result';
import type { TextKey } from '../../../common/text-key';
import { waitUntil } from '../../core/wait-until';
import { t } from '../../locales';

const CERTIFICATE_LIMIT_MS = 3_600_000;
const SIGN_IN_LIMIT_MS = 600_000;
const POLL_MS = 5_000;

/** A service whose operation is in the user's hands, in a window or the browser. */
export interface UserOperation {
  getActionStatus(): ActionStatus;
}

/** The certificate service, as far as actions open its windows. */
export interface CertificateOperation extends UserOperation {
  /** The user has taken too long: the service is free for the next operation. */
  sessionTimeout(): void;
}

/** The sign-in service, as far as actions lead the user to the browser. */
export interface SignInOperation extends UserOperation {
  /** The user has taken too long. */
  expireSession(): void;
}

/** How it ended. Absent when the user takes longer than the limit. */
async function waitForUser(service: UserOperation, limitMs: number): Promise<ActionStatus | undefined> {
  const hasEnded = () => service.getActionStatus() !== ActionStatus.RUNNING;
  return (await waitUntil(hasEnded, { limitMs, pollMs: POLL_MS })) ? service.getActionStatus() : undefined;
}

/** Waits for the window that the certificate service has just opened, or failed to open. */
export async function finishInWindow(
  operation: 'enroll' | 'renew' | 'recover',
  service: CertificateOperation,
  { success, error }: Result,
): Promise<Result> {
  if (!success) return { success, error };
  const status = await waitForUser(service, CERTIFICATE_LIMIT_MS);
  if (status !== undefined) {
    return toResult(status, `action.${operation}.error.fail`, `action.${operation}.cancelled`);
  }
  service.sessionTimeout();
  return { success: false, error: t(`action.${operation}.error.action-timeout`) };
}

/** Waits for the sign-in that has just begun in the browser, or failed to. */
export async function finishInBrowser(
  service: SignInOperation,
  { success, error }: Result,
  fail: TextKey,
): Promise<Result> {
  if (!success) return { success, error };
  const status = await waitForUser(service, SIGN_IN_LIMIT_MS);
  if (status === undefined) {
    service.expireSession();
    return { success: false, error: t('action.reauth.error.session-expired') };
  }
  return status === ActionStatus.FAIL ? { success: false, error: t(fail) } : { success: true, error: '' };
}

export function toResult(status: ActionStatus, fail: TextKey, cancelled: TextKey): Result {
  switch (status) {
    case ActionStatus.SUCCESS:
      return { success: true, error: '' };
    case ActionStatus.FAIL:
      return { success: false, error: t(fail) };
    case ActionStatus.CANCELLED:
      return { success: false, error: t(cancelled) };
    case ActionStatus.NONE:
    case ActionStatus.RUNNING:
      return { success: false, error: 'Unknown ActionStatus' };
  }
}
