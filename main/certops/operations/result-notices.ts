/*
 * Turns the result of an automatic operation into notices for the user. `postNotifyAction` chooses
 * between success, waiting, delay and failure, and leaves everything short of success to the
 * functions from `./offers`. For a success, the operation type and the fate of the scripts select
 * the texts from two tables. Up to two more offers can follow a success; they run on their own,
 * and their errors go to the log alone.
 */
import {
  type CertOpsResult,
  isWaitingForApproval,
  type PostActionResult,
} from '../../../common/cert-ops-result';
import { ActionType, CertStatus, KeyStoreIds, NoticeType, TokenRegStatus } from '../../../common/enums';
import { Notice, uniqueActionId } from '../../../common/notice';
import type { TextKey } from '../../../common/text-key';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { notices } from '../../core/notices';
import { program } from '../../core/program';
import type { Certificate } from '../../pki/certificate';
import { TokenManager } from '../../token/token-manager';
import { certOpsHooks } from '../certops-hooks';
import { AUTO_OPERATION_TEXTS } from '../operation-texts';
import type { AutoOperationType } from '../types';
import { getUniqueId, type Matter, postDelayed, postOffer, postWaiting } from './offers';

const log = Logger.getLogger('CertOpsBase');

/**
 * Tells the user how a run has ended that the program had started by itself: one notice, and what there is to do
 * now. Waits for nothing. Throws when the end of the program has cut it off.
 */
export function postNotifyAction(
  matter: Matter,
  result: CertOpsResult,
  certificate: Certificate | undefined,
): void {
  // Its key is here.
  const isIssued = result.type === 'resume' || (result.certType && !matter.profile.policy.keyEscrowed);
  // The order of the branches matters. A result that waits for approval is announced even while
  // the program is ending, and the test for the ending stands before both failure branches, so
  // that a run which was cut off posts no failure notice.
  if (result.success && certificate) {
    postSuccess(matter, result, certificate);
  } else if (isWaitingForApproval(result)) {
    postWaiting(matter);
  } else if (program.isEnding) {
    throw new Error(`It goes on at the next start: ${result.error}`);
  } else if (isIssued) {
    // A failed `resume` always lands here. Another failure does so when its result has a
    // `certType` and the profile doesn't escrow the key; with an escrowed key it becomes an offer
    // below.
    postDelayed(matter, result.error);
  } else {
    const { autoFailedTitle: titleId, autoFailedMessage: messageId } = AUTO_OPERATION_TEXTS[matter.type];
    postOffer(matter, { titleId, messageId, messageParm: { error: result.error } });
  }
}

function postSuccess(matter: Matter, result: CertOpsResult, certificate: Certificate): void {
  const { type, profile, userId } = matter;
  const { tokenId, postActionResponse, hkwWebStatus, issueRecovery } = result;
  const subject = certificate.getSubjectStr();
  const messageParm = { subject, serial: certificate.serial, profname: profile.name };
  // Title and message are still missing; both branches below must set them before the notice is
  // posted.
  const notice = Notice.create({
    messageParm: { ...messageParm, postActionsCount: postActionResponse?.succCount },
    os: true,
    uniqueId: getUniqueId(matter),
    userId,
  });
  // An absent `hkwWebStatus` counts as not valid too. Without a script result, or with a failed
  // one, a recovery takes the other branch.
  if (type === 'recover' && postActionResponse?.success && hkwWebStatus !== CertStatus.VALID) {
    notice.titleId = RECOVERED_WITHOUT_SCRIPTS;
    notice.messageId = 'notice.msg.auto-recover-success-pp-skip';
  } else {
    const scripts = describe(postActionResponse);
    notice.titleId = SUCCESS_TITLES[type][scripts];
    // `issueRecovery` replaces the message alone. An enrollment with it and no scripts keeps the
    // title 'notice.title.auto-enroll-success' but says 'notice.msg.auto-iss-recov-success'.
    notice.messageId = SUCCESS_MESSAGES[issueRecovery ? 'issueRecovery' : type][scripts];
    if (profile.instructions?.length) offerInstructions(notice, profile.id);
  }
  if (tokenId.includes(KeyStoreIds.HVSWKS)) {
    // Not awaited, because the caller must not wait for it. The `catch` is needed, or a failure
    // would become an unhandled rejection.
    offerRegistration().catch((error) => log.error(`offerRegistration():${Misc.getErrMsg(error)}`));
  }
  // Comes before the extra offers: both of them post only after an `await`, so the user sees the
  // success first.
  notices.post(notice);
  // Compared with `false` on purpose: an undefined response means that there were no scripts, and
  // then there is nothing to run again.
  if (postActionResponse?.success === false) {
    offerRerun(tokenId, certificate, messageParm).catch((error) =>
      log.error(`offerRerun():${Misc.getErrMsg(error)}`),
    );
  }
}

/** What has become of the profile's scripts. */
type Scripts = 'none' | 'done' | 'failed';

const SUCCESS_TITLES: Record<AutoOperationType, Record<Scripts, TextKey>> = {
  enroll: {
    none: 'notice.title.auto-enroll-success',
    done: 'notice.title.auto-enroll-success-w-pp',
    failed: 'notice.title.auto-enroll-success-pp-failed',
  },
  renew: {
    none: 'notice.title.auto-renew-success',
    done: 'notice.title.auto-renew-success-w-pp',
    failed: 'notice.title.auto-renew-success-pp-failed',
  },
  recover: {
    none: 'notice.title.auto-recover-success',
    done: 'notice.title.auto-recover-success-w-pp',
    failed: 'notice.title.auto-recover-success-pp-failed',
  },
};

/**
 * Stands outside the table of titles, so `isSuccessTitle` has to list it by itself; without that,
 * this success wouldn't be recognised.
 */
const RECOVERED_WITHOUT_SCRIPTS = 'notice.title.auto-recover-success-pp-skip';

/** Whether a notice with this title tells that a certificate has come by itself. */
export const isSuccessTitle = (titleId: string): boolean =>
  [RECOVERED_WITHOUT_SCRIPTS, ...Object.values(SUCCESS_TITLES).flatMap(Object.values)].includes(titleId);

const SUCCESS_MESSAGES: Record<AutoOperationType | 'issueRecovery', Record<Scripts, TextKey>> = {
  enroll: {
    none: 'notice.msg.auto-enroll-success',
    done: 'notice.msg.auto-enroll-success-w-pp',
    failed: 'notice.msg.auto-enroll-success-pp-failed',
  },
  renew: {
    none: 'notice.msg.auto-renew-success',
    done: 'notice.msg.auto-renew-success-w-pp',
    failed: 'notice.msg.auto-renew-success-pp-failed',
  },
  recover: {
    none: 'notice.msg.auto-recover-success',
    done: 'notice.msg.auto-recover-success-w-pp',
    failed: 'notice.msg.auto-recover-success-pp-failed',
  },
  issueRecovery: {
    none: 'notice.msg.auto-iss-recov-success',
    done: 'notice.msg.auto-iss-recov-success-w-pp',
    failed: 'notice.msg.auto-iss-recov-success-pp-failed',
  },
};

/**
 * A failure outweighs the count: with `success` false and `succCount` 2 the answer is 'failed'.
 * Success with a count of 0 gives 'none', as if there had been no scripts.
 */
function describe(scripts: PostActionResult | undefined): Scripts {
  if (!scripts) return 'none';
  if (!scripts.success) return 'failed';
  return scripts.succCount > 0 ? 'done' : 'none';
}

/**
 * Changes the notice it is given, so it has to run before that notice is posted.
 */
function offerInstructions(notice: Notice, profileId: string): void {
  notice.type = NoticeType.ActionRequired;
  Object.assign(notice, {
    actionName: ActionType.DLInstructionAction,
    actionTitleId: 'action.actionTitle.dl-instruction',
    actionParm: { profileId },
  });
}

/** Other programs find the certificate only once the key store is registered with the system. */
async function offerRegistration(): Promise<void> {
  const isWin = Misc.isWin();
  const status = await TokenManager.getInstance().getHVLToken()?.getRegistrationStatus();
  let name: ActionType;
  if (status === TokenRegStatus.NOT_INSTALLED) {
    name = isWin ? ActionType.RegisterHVLProviderAction : ActionType.RegisterHVLTokenAction;
  } else if (status === TokenRegStatus.INSTALLED_OUTDATED) {
    name = isWin ? ActionType.UpdateHVLProviderAction : ActionType.UpdateHVLTokenAction;
  } else {
    // Also reached when there is no such token, as `status` is undefined then.
    return;
  }
  const version = await certOpsHooks.getPackagedVersion(isWin ? 'hvlprovider' : 'hvltoken');
  const texts = { messageParm: { version }, actionTitleParm: { version } };
  notices.post(Object.assign(notices.createAction(name), texts));
}

async function offerRerun(
  tokenId: string,
  { id: certId, spkiHash: certSpkiHash }: Certificate,
  messageParm: Notice['messageParm'],
): Promise<void> {
  // Without cached scripts for this key a rerun would have nothing to run, so nothing is offered.
  if ((await certOpsHooks.scripts.getCacheBySpkiHash(certSpkiHash)).length === 0) return;
  const action = notices.createAction(ActionType.RunScriptsAction);
  // Built from the hash of the public key and not from the certificate's id, so offers for
  // certificates with the same key share one id.
  const uniqueId = uniqueActionId(ActionType.RunScriptsAction, certSpkiHash);
  const actionParm = { tokenId, certId, certSpkiHash };
  notices.post(Object.assign(action, { messageParm, actionParm, uniqueId }));
}
