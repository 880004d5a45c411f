/*
 * Lets the user renew or recover a certificate in a window of the program. The constructor fixes
 * which of the two it is. Executing checks the two ids, then hands the service's method of that
 * name to `runInWindow` and gives back its result.
 */
import { Action, type ActionResult } from '../../../common/notice';
import type { Result } from '../../../common/result';
import { type CertificateOperation, runInWindow, showWindow } from './user-operation';

type Open = (parameter: { operation: 'open'; profileId: string; hksCertId: string }) => Promise<Result>;

export type RepeatService<Operation extends 'renew' | 'recover'> = CertificateOperation &
  Record<Operation, Open>;

/** Opens the window in which the user renews or recovers the certificate `hksCertId` in `actionParm`. */
export abstract class RepeatAction<Operation extends 'renew' | 'recover'> extends Action {
  override os = true;
  /** Private: the action is stored as JSON. */
  readonly #operation: Operation;
  readonly #service: RepeatService<Operation>;

  constructor(userId: string, operation: Operation, service: RepeatService<Operation>) {
    super();
    this.userId = userId;
    this.#operation = operation;
    this.#service = service;
  }

  async execute(): Promise<ActionResult> {
    const { hksCertId, profileId } = this.actionParm;
    if (!hksCertId || !profileId) return { success: false, error: 'hksCertId or profileId is not set' };
    const page = {
      operation: 'open',
      profileId: String(profileId),
      hksCertId: String(hksCertId),
    } as const;
    // The method is called on `this.#service` inside an arrow function, so it keeps its receiver,
    // and `runInWindow` decides when the call happens.
    return runInWindow(this.#operation, this.#service, () => this.#service[this.#operation](page));
  }

  show(): void {
    showWindow();
  }
}
