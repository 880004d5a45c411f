import { type CertOpsResult, isWaitingForApproval } from '../../../common/cert-ops-result';
import { ActionStatus, ActionType } from '../../../common/enums';
import { uniqueActionId } from '../../../common/notice';
import type { Result } from '../../../common/result';
import { Logger } from '../../core/logger';
import { notices } from '../../core/notices';
import { t } from '../../locales';
import { deletedCerts } from '../../server/records/deleted-certs';
import { HksCertManager } from '../../server/records/hks-cert-manager';
import type { CertManager } from '../cert-manager';
import { certOpsHooks } from '../certops-hooks';
import { OPERATION_TEXTS } from '../operation-texts';
import { type AutomaticRun, settle, takeTurn } from '../operations/turns';
import type { OperationType } from '../types';

const log = Logger.getLogger('CertMgmtService');

/** One step of an operation that is in the user's hands. */
export interface OperationParameter {
  /** "open", "close", "openTnc" or the operation's own name. */
  operation?: string;
  profileId?: string;
  tokenId?: string;
  /** Of the web service's record of the certificate that is to be renewed, recovered or resumed. */
  hksCertId?: string;
  /** What the user has typed, by the ids of the profile's fields. */
  nvp?: ReadonlyMap<string, string>;
  tncAccepted?: boolean;
}

export interface OperationReply extends Result {
  /** Absent when the step was about a window. */
  result?: CertOpsResult;
}

/** Where the service keeps how far the user is. */
interface StatusHolder {
  actionStatus: ActionStatus;
}

const DONE: OperationReply = { success: true, error: '' };
const failed = (error: string): OperationReply => ({ success: false, error });

/** Runs one step. The service holds its lock meanwhile. */
export function performStep(
  service: StatusHolder,
  registry: CertManager,
  type: OperationType,
  parameter: OperationParameter | undefined,
): Promise<OperationReply> | OperationReply {
  if (!parameter) return failed('Invalid Request (parameter is empty)');
  const { operation, profileId } = parameter;
  if (type === 'enroll') {
    if (!operation) return failed('Invalid Request (parameter.operation is empty)');
    if (!profileId && (operation === 'open' || operation === 'enroll')) {
      return failed('Invalid Request (parameter.profileId is empty)');
    }
  }
  switch (operation) {
    case 'open':
      return open(service, registry, type, parameter);
    case 'close':
      registry.closeDialog();
      return DONE;
    case type:
      return run(registry, type, parameter);
    case 'openTnc':
      return type === 'enroll' ? openTerms(profileId) : failed('Unknown Operation');
    default:
      return failed('Unknown Operation');
  }
}

async function open(
  service: StatusHolder,
  registry: CertManager,
  type: OperationType,
  { profileId, hksCertId = '' }: OperationParameter,
): Promise<OperationReply> {
  const isOpen = await registry.openDialog({
    type,
    profileIds: profileId ? [profileId] : [],
    hksCertId,
    onClosed: () => {
      // After a success the user closes the window too, and what already works goes on without it.
      if (service.actionStatus === ActionStatus.RUNNING && !registry.operationWindow.busyWindow) {
        service.actionStatus = ActionStatus.CANCELLED;
      }
    },
  });
  return isOpen ? DONE : failed(t('error.dialog-open-failed', { dialogType: t(OPERATION_TEXTS[type].name) }));
}

async function openTerms(profileId = ''): Promise<OperationReply> {
  const isOpen = await certOpsHooks.terms.openDialog(profileId);
  return isOpen ? DONE : failed(t('error.dialog-open-failed', { dialogType: t('operations.tnc') }));
}

async function run(
  registry: CertManager,
  type: OperationType,
  parameter: OperationParameter,
): Promise<OperationReply> {
  const { tokenId, profileId, hksCertId, nvp, tncAccepted } = parameter;
  let begin: () => Promise<CertOpsResult>;
  let settled: string[];
  if (type === 'enroll') {
    if (!tokenId) return failed('Invalid Request (parameter.tokenId is empty)');
    if (!nvp) return failed('');
    log.debug(`run():inputs = ${[...nvp.keys()].join(', ')}`);
    const choice = { tokenId, profileId: profileId!, nvp, tncAccepted: tncAccepted === true };
    begin = () => registry.enroll(choice);
    settled = [uniqueActionId(ActionType.EnrollCertAction, profileId!)];
  } else {
    if (!tokenId || !profileId || !hksCertId) {
      return failed(`Invalid parameters tid= ${tokenId} pid= ${profileId} cid= ${hksCertId}`);
    }
    const choice = { tokenId, profileId, hksCertId, tncAccepted: tncAccepted === true };
    const records = await HksCertManager.getInstance().getAll(false, false, false);
    const wanted = records.find(({ id }) => id === hksCertId);
    // Who asks for it wants it here after all, also when it comes later.
    if (wanted) deletedCerts.remove(wanted.thumbprintSha256);
    begin = () => registry[type](choice);
    // Once the certificate is here, nobody needs to recover it either.
    settled = [ActionType.RenewCertAction, ActionType.RecoverKeyAction].map((action) =>
      uniqueActionId(action, hksCertId),
    );
  }
  // An automatic request holds nothing that he has typed. One that was sent before may be his own.
  const isWanted = ({ uniqueId, others, tokenId: target, isIssued }: AutomaticRun) =>
    [uniqueId, ...others].some((id) => settled.includes(id)) &&
    target === tokenId &&
    (isIssued || !nvp?.size);
  const result = await takeTurn(async (before) => {
    if (before?.result && isWanted(before) && hasBrought(before.result)) return { ...before.result, type };
    const ended = await begin();
    // Still in its turn: whoever is next looks whether he is still needed.
    if (hasBrought(ended)) {
      for (const uniqueId of settled) {
        settle(uniqueId);
        notices.removeUnique(uniqueId);
      }
    }
    return ended;
  });
  return { success: result.success, error: result.error, result };
}

/** The certificate, or the word that somebody has to approve it first. */
const hasBrought = (result: CertOpsResult) => result.success || isWaitingForApproval(result);
