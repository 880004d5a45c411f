import { ActionStatus } from '../../../common/enums';
import type { Result } from '../../../common/result';
import type { TextKey } from '../../../common/text-key';
import { t } from '../../locales';

const SIGN_IN_LIMIT_MS = 600_000;

/** A service whose operation is in the user's hands, in a window or the browser. */
export interface UserOperation {
  getActionStatus(): ActionStatus;
  waitForEnd(): Promise<ActionStatus>;
}

/** The sign-in service, as far as actions lead the user to the browser. */
export interface SignInOperation extends UserOperation {
  /** Opens the browser's page once more. */
  showPage(): Promise<void>;
  /** The user has taken too long. */
  expireSession(): void;
}

/** How it ended. Absent when the user takes longer than the limit: then `expire` ends it. */
export async function waitForUser(
  service: UserOperation,
  limitMs: number,
  expire: () => void,
): Promise<ActionStatus | undefined> {
  let isLate = false;
  const timer = setTimeout(() => {
    isLate = true;
    expire();
  }, limitMs);
  const status = await service.waitForEnd();
  clearTimeout(timer);
  return isLate ? undefined : status;
}

/** Waits for the sign-in that has just begun in the browser, or failed to. */
export async function finishInBrowser(
  service: SignInOperation,
  { success, error }: Result,
  fail: TextKey,
): Promise<Result> {
  if (!success) return { success, error };
  const status = await waitForUser(service, SIGN_IN_LIMIT_MS, () => service.expireSession());
  if (status === undefined) return { success: false, error: t('action.reauth.error.session-expired') };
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
