import { ActionStatus } from '../../../common/enums';
import type { ActionResult } from '../../../common/notice';
import type { Result } from '../../../common/result';
import type { TextKey } from '../../../common/text-key';
import { CertManager } from '../../certops/cert-manager';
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
  /** What was asked for last comes once somebody has approved it. */
  readonly isWaiting?: boolean;
}

/** The sign-in service, as far as actions lead the user to the browser. */
export interface SignInOperation extends UserOperation {
  /** Opens the browser's page once more. */
  showPage(): Promise<void>;
  /** The user has taken too long. */
  expireSession(): void;
}

/** How it ended. Absent when the user takes longer than the limit. */
async function waitForUser(service: UserOperation, limitMs: number): Promise<ActionStatus | undefined> {
  const hasEnded = () => service.getActionStatus() !== ActionStatus.RUNNING;
  return (await waitUntil(hasEnded, { limitMs, pollMs: POLL_MS })) ? service.getActionStatus() : undefined;
}

/** The certificate service has one window, for whatever the user does there. */
export function showWindow(): void {
  CertManager.getInstance().dialog?.focus();
}

/** Opens the window of the certificate service, and waits until the user has finished there. */
export async function runInWindow(
  operation: 'enroll' | 'renew' | 'recover',
  service: CertificateOperation,
  open: () => Promise<Result>,
): Promise<ActionResult> {
  // Another page would take the place of the one that the user is filling in.
  if (service.getActionStatus() === ActionStatus.RUNNING) {
    showWindow();
    return { success: false, error: t('error.notification.action.in-progress') };
  }
  const { success, error } = await open();
  if (!success) return { success, error };
  const status = await waitForUser(service, CERTIFICATE_LIMIT_MS);
  if (status !== undefined) {
    const result = toResult(status, `action.${operation}.error.fail`, `action.${operation}.cancelled`);
    return { ...result, isWaiting: service.isWaiting };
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
