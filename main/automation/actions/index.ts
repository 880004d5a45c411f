import { ActionStatus, ActionType } from '../../../common/enums';
import { CertMgmtService } from '../../certops/cert-mgmt-service';
import { ApplyPINPolicyAction } from '../../core/apply-pin-policy-action';
import { t } from '../../locales';
import { ActionFactory } from './action-factory';
import { DLInstructionAction } from './dl-instruction-action';
import { EnrollCertAction } from './enroll-cert-action';
import { ReauthenticateAction, type ReauthenticationService } from './reauthenticate-action';
import { RegisterHVLProviderAction } from './register-hvl-provider-action';
import { RegisterHVLTokenAction } from './register-hvl-token-action';
import { RetryJobAction } from './retry-job-action';

/** The program can't sign anybody in yet, so the notice only tells that a registration has expired. */
const signIn: ReauthenticationService = {
  reauth: async () => ({ success: false, error: t('action.reauth.error.fail') }),
  expireSession() {},
  getActionStatus: () => ActionStatus.FAIL,
};

/** Every kind of action that the program can run. */
export function registerActions(): void {
  ActionFactory.register(ActionType.ApplyPINPolicyAction, () => new ApplyPINPolicyAction());
  ActionFactory.register(ActionType.DLInstructionAction, () => new DLInstructionAction());
  ActionFactory.register(
    ActionType.ReauthenticateAction,
    (userId) => new ReauthenticateAction(userId, signIn),
  );
  ActionFactory.register(
    ActionType.EnrollCertAction,
    (userId) => new EnrollCertAction(userId, CertMgmtService.getInstance()),
  );
  ActionFactory.register(ActionType.RegisterHVLProviderAction, () => new RegisterHVLProviderAction());
  ActionFactory.register(ActionType.RegisterHVLTokenAction, () => new RegisterHVLTokenAction());
  ActionFactory.register(ActionType.RetryJobAction, () => new RetryJobAction());
}
