import { ActionType } from '../../../common/enums';
import { Action, type ActionResult } from '../../../common/notice';
import type { Result } from '../../../common/result';
import { type CertificateOperation, runInWindow, showWindow } from './user-operation';

export interface EnrollmentService extends CertificateOperation {
  enroll(parameter: { operation: 'open'; profileId: string }): Promise<Result>;
}

/** Enrolls for a certificate of the profile `profileId` in `actionParm`. */
export class EnrollCertAction extends Action {
  override readonly titleId = 'action.title.enroll-cert';
  override readonly messageId = 'action.msg.enroll-cert';
  override readonly actionTitleId = 'action.actionTitle.enroll-cert';
  override actionName = ActionType.EnrollCertAction;
  /** Its poster names the profile too. */
  override uniqueId: string = ActionType.EnrollCertAction;
  override os = true;
  /** Private: the action is stored as JSON. */
  readonly #service: EnrollmentService;

  constructor(userId: string, service: EnrollmentService) {
    super();
    this.userId = userId;
    this.#service = service;
  }

  async execute(): Promise<ActionResult> {
    const { profileId } = this.actionParm;
    if (!profileId) return { success: false, error: 'profileId is not set' };
    const open = () => this.#service.enroll({ operation: 'open', profileId: String(profileId) });
    return runInWindow('enroll', this.#service, open);
  }

  show(): void {
    showWindow();
  }
}
