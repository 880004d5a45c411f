import { ActionStatus } from '../../../common/enums';
import { Action, type ActionResult } from '../../../common/notice';
import type { Result } from '../../../common/result';
import { CertManager } from '../../certops/cert-manager';
import { certOpsHooks } from '../../certops/certops-hooks';
import { AUTO_OPERATION_TEXTS } from '../../certops/operation-texts';
import { ACTIONS } from '../../certops/operations/offers';
import type { AutoOperationType } from '../../certops/types';
import { t } from '../../locales';
import { toResult, type UserOperation, waitForUser } from './user-operation';

const LIMIT_MS = 3_600_000;

type Open = (parameter: { operation: 'open'; profileId: string; hksCertId: string }) => Promise<Result>;

/** The certificate service, as far as actions open its window. */
export interface CertificateService extends UserOperation, Record<AutoOperationType, Open> {
  /** The user has taken too long: the service is free for the next operation. */
  sessionTimeout(): void;
  /** What was asked for last comes once somebody has approved it. */
  readonly isWaiting?: boolean;
}

/**
 * Has the user enroll for a certificate of the profile `profileId` in `actionParm`, or renew or recover the certificate
 * `hksCertId`.
 */
export class CertificateAction extends Action {
  override os = true;
  /** Private: the action is stored as JSON. */
  readonly #operation: AutoOperationType;
  readonly #service: CertificateService;

  constructor(operation: AutoOperationType, userId: string, service: CertificateService) {
    super();
    const { title, message, button } = AUTO_OPERATION_TEXTS[operation];
    this.userId = userId;
    this.actionName = ACTIONS[operation];
    // Its poster names the profile or the certificate too.
    this.uniqueId = this.actionName;
    this.titleId = title;
    this.messageId = message;
    this.actionTitleId = button;
    this.#operation = operation;
    this.#service = service;
  }

  async execute(): Promise<ActionResult> {
    const operation = this.#operation;
    const service = this.#service;
    const { profileId, hksCertId = '' } = this.actionParm;
    if (operation === 'enroll' && !profileId) return failed('profileId is not set');
    if (operation !== 'enroll' && !(hksCertId && profileId)) {
      return failed('hksCertId or profileId is not set');
    }
    // Another page would take the place of the one that the user is filling in.
    if (service.getActionStatus() === ActionStatus.RUNNING) {
      this.show();
      return failed(t('error.notification.action.in-progress'));
    }
    const page = { profileId: String(profileId), hksCertId: String(hksCertId) };
    const { success, error } = await service[operation]({ operation: 'open', ...page });
    if (!success) return { success, error };
    const status = await waitForUser(service, LIMIT_MS, () => service.sessionTimeout());
    const texts = AUTO_OPERATION_TEXTS[operation];
    if (status === undefined) return failed(t(texts.timedOut));
    return { ...toResult(status, texts.failed, texts.cancelled), isWaiting: service.isWaiting };
  }

  /** The service has one window, for whatever the user does there. */
  show(): void {
    CertManager.getInstance().dialog?.focus();
    // What he does there may wait for the PIN.
    certOpsHooks.showPinWindows();
  }
}

const failed = (error: string): Result => ({ success: false, error });
