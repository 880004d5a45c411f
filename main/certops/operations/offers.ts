import { gt, valid } from 'semver';
import type { CertProfileRecord } from '../../../common/cert-profile';
import { ActionType, NoticeType } from '../../../common/enums';
import { Notice, type TextParameters, uniqueActionId } from '../../../common/notice';
import type { TextKey } from '../../../common/text-key';
import { appVersion } from '../../../platform/host';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { notices } from '../../core/notices';
import { getSubjDnStr } from '../../pki/names';
import type { HksCert } from '../../server/records/hks-cert-manager';
import { AUTO_OPERATION_TEXTS } from '../operation-texts';
import type { AutoOperationType, NotReady } from '../types';

const log = Logger.getLogger('CertOpsBase');

/** What the user hears of a profile's enrollment, or of a certificate's renewal or recovery. */

export const ACTIONS = {
  enroll: ActionType.EnrollCertAction,
  renew: ActionType.RenewCertAction,
  recover: ActionType.RecoverKeyAction,
} as const satisfies Record<AutoOperationType, ActionType>;

/** What a notice is about, and for whom. */
export interface Matter {
  type: AutoOperationType;
  profile: CertProfileRecord;
  userId?: string;
  /** The web service's record of the certificate that is to be renewed or recovered. */
  existingCert?: HksCert;
  /** Ids of the records of certificates that may be here as well: the new one is wanted all the same. */
  otherCertIds?: readonly string[];
}

/** Each notice about one matter takes the place of the one before. */
export function getUniqueId({ type, profile, existingCert }: Matter): string {
  return uniqueActionId(ACTIONS[type], existingCert?.id ?? profile.id);
}

/** Lets the user do it by hand. `texts` says why that is needed, where it isn't the usual way. */
export function postOffer(matter: Matter, texts: Partial<Pick<Notice, 'titleId'> & NotReady> = {}): void {
  const { type, profile, userId, existingCert, otherCertIds } = matter;
  const action = notices.createAction(ACTIONS[type], userId);
  Object.assign(action, texts);
  action.messageParm = { ...texts.messageParm, ...toParameters(matter) };
  action.uniqueId = getUniqueId(matter);
  action.actionParm = { profileId: profile.id, hksCertId: existingCert?.id, otherCertIds };
  notices.post(action);
}

/** Offers anew what a computer has lost: the certificate itself where the web service keeps its key, else another. */
export function postReplacement(
  profile: CertProfileRecord,
  lost: HksCert,
  otherCertIds?: readonly string[],
): void {
  const { userId } = lost;
  if (profile.policy.hkwRecover?.enable) {
    postOffer({ type: 'recover', profile, userId, existingCert: lost });
  } else {
    postOffer({ type: 'enroll', profile, userId, otherCertIds });
  }
}

/** Nobody can do more about the request until somebody has approved it. */
export function postWaiting(matter: Matter): void {
  const title = matter.type === 'renew' ? 'action.title.renew-cert' : 'action.title.enroll-cert';
  const { keyEscrowed, hkwRecover } = matter.profile.policy;
  // The web service gives its key to nobody who asks later.
  const isKept = matter.type === 'enroll' && keyEscrowed && !hkwRecover?.enable;
  const message = isKept
    ? 'notice.msg.auto-enroll-needs-approval'
    : 'notice.msg.auto-enroll-waits-for-approval';
  postNotice(matter, title, message);
}

/** Another request would bring a second certificate: the next check fetches the first one. */
export function postDelayed({ profile, userId }: Matter, error: string): void {
  const action = notices.createAction(ActionType.RetryJobAction, userId);
  Object.assign(action, {
    userId,
    titleId: 'action.title.auto-enroll-failure',
    messageId: 'action.msg.issued-not-arrived',
    messageParm: { profname: profile.name, error },
    uniqueId: getUniqueId({ type: 'enroll', profile }),
    actionParm: { jobName: 'EnrollCheck' },
    os: true,
  });
  notices.post(action);
}

/** No run can start until the user has seen to the token. */
export function postAttention(matter: Matter, notReady: NotReady): void {
  postOffer(matter, { titleId: 'action.title.attention-required', ...notReady });
}

/** Whether the profile needs a newer version of the program. */
export function isTooNew({ version }: CertProfileRecord): boolean {
  return valid(version) !== null && gt(version, appVersion());
}

export function postTooNew(matter: Matter): void {
  const { type, profile } = matter;
  const { newerVersionNeeded } = AUTO_OPERATION_TEXTS[type];
  postNotice(matter, 'notice.title.unsup-prof-vers', newerVersionNeeded, { version: profile.version });
}

/** Only who has made the profile can help. */
export function postFault(matter: Matter, error: unknown): void {
  log.error(`postFault():${matter.profile.name}: ${Misc.getErrMsg(error)}`);
  const { checkFailed } = AUTO_OPERATION_TEXTS[matter.type];
  postNotice(matter, checkFailed, 'error.caught-error', { error: Misc.getErrMsg(error) }, NoticeType.Error);
}

/** The certificate would be renewed now, if its token were here. */
export function postMissing(matter: Matter): void {
  postNotice(matter, 'notice.title.renew-check-failure', 'notice.msg.auto-renew-cert-not-found');
}

function postNotice(
  matter: Matter,
  titleId: TextKey,
  messageId: TextKey,
  more: TextParameters = {},
  type = NoticeType.Notification,
): void {
  const notice = Notice.create({
    type,
    titleId,
    messageId,
    messageParm: { ...more, ...toParameters(matter) },
    uniqueId: getUniqueId(matter),
    userId: matter.userId,
  });
  notices.post(notice);
}

function toParameters({ profile, existingCert }: Matter): TextParameters {
  const profname = profile.name;
  if (!existingCert) return { profname };
  return { subject: getSubjDnStr(existingCert.subjectMap), serial: existingCert.serialNumber, profname };
}
