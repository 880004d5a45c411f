import { ActionType } from '../../../common/enums';
import { CertMgmtService } from '../../certops/cert-mgmt-service';
import { ACTIONS } from '../../certops/operations/offers';
import { ApplyPINPolicyAction } from '../../core/apply-pin-policy-action';
import { AuthMgmtService } from '../../server/sign-in/auth-mgmt-service';
import { UpdateService } from '../updates/update-service';
import { ActionFactory } from './action-factory';
import { CertificateAction } from './certificate-action';
import { DLInstructionAction } from './dl-instruction-action';
import { ReauthenticateAction } from './reauthenticate-action';
import { RetryJobAction } from './retry-job-action';
import { RunScriptsAction } from './run-scripts-action';
import { SignInAction } from './sign-in-action';
import { SyncToWindowsStore } from './sync-to-windows-store';
import { UpdateAppAction } from './update-app-action';
import { UpdateComponentAction } from './update-component-action';

/** Every kind of action that the program can run. */
export function registerActions(): void {
  ActionFactory.register(ActionType.ApplyPINPolicyAction, () => new ApplyPINPolicyAction());
  ActionFactory.register(ActionType.DLInstructionAction, () => new DLInstructionAction());
  ActionFactory.register(
    ActionType.ReauthenticateAction,
    (userId) => new ReauthenticateAction(userId, AuthMgmtService.getInstance()),
  );
  for (const operation of ['enroll', 'renew', 'recover'] as const) {
    const create = (userId: string) =>
      new CertificateAction(operation, userId, CertMgmtService.getInstance());
    ActionFactory.register(ACTIONS[operation], create);
  }
  ActionFactory.register(ActionType.RetryJobAction, () => new RetryJobAction());
  ActionFactory.register(ActionType.SignInAction, () => new SignInAction(AuthMgmtService.getInstance()));
  ActionFactory.register(ActionType.RunScriptsAction, () => new RunScriptsAction());
  ActionFactory.register(ActionType.RerunPostScriptAction, () => new RunScriptsAction());
  ActionFactory.register(ActionType.UpdateAppAction, () => new UpdateAppAction(UpdateService.getInstance()));
  for (const name of [
    ActionType.RegisterHVLProviderAction,
    ActionType.RegisterHVLTokenAction,
    ActionType.UpdateHVLProviderAction,
    ActionType.UpdateHVLTokenAction,
    ActionType.UpdateQREProviderAction,
    ActionType.UpdateQRETokenAction,
  ] as const) {
    ActionFactory.register(name, () => new UpdateComponentAction(name));
  }
  ActionFactory.register(ActionType.SyncToWindowsStore, () => new SyncToWindowsStore());
}
