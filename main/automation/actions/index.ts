import { ActionType } from '../../../common/enums';
import { ApplyPINPolicyAction } from '../../core/apply-pin-policy-action';
import { ActionFactory } from './action-factory';
import { DLInstructionAction } from './dl-instruction-action';
import { RegisterHVLProviderAction } from './register-hvl-provider-action';
import { RegisterHVLTokenAction } from './register-hvl-token-action';
import { RetryJobAction } from './retry-job-action';

/** Every kind of action that the program can run. */
export function registerActions(): void {
  ActionFactory.register(ActionType.ApplyPINPolicyAction, () => new ApplyPINPolicyAction());
  ActionFactory.register(ActionType.DLInstructionAction, () => new DLInstructionAction());
  ActionFactory.register(ActionType.RegisterHVLProviderAction, () => new RegisterHVLProviderAction());
  ActionFactory.register(ActionType.RegisterHVLTokenAction, () => new RegisterHVLTokenAction());
  ActionFactory.register(ActionType.RetryJobAction, () => new RetryJobAction());
}
