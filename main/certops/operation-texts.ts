import type { TextKey } from '../../common/text-key';
import type { AutoOperationType, OperationType } from './types';

/** The texts that differ by operation. */

interface OperationTexts {
  windowTitle: TextKey;
  /** As other texts call it. */
  name: TextKey;
  importFailed: TextKey;
  /** The certificate was issued, but isn't on the token. */
  notFound: TextKey;
}

export const OPERATION_TEXTS: Record<OperationType, OperationTexts> = {
  enroll: {
    windowTitle: 'window.title.enroll',
    name: 'operations.enroll',
    importFailed: 'error.enroll-cert-import-failed',
    notFound: 'error.enrolled-cert-not-found',
  },
  renew: {
    windowTitle: 'window.title.renew',
    name: 'operations.renew',
    importFailed: 'error.renew-cert-import-failed',
    notFound: 'error.renewed-cert-not-found',
  },
  recover: {
    windowTitle: 'window.title.recover',
    name: 'operations.recover',
    importFailed: 'error.recover-cert-import-failed',
    notFound: 'error.recovered-cert-not-found',
  },
  resume: {
    windowTitle: 'window.title.resume',
    name: 'operations.resume',
    importFailed: 'error.resume-cert-import-failed',
    notFound: 'error.resumed-cert-not-found',
  },
};

interface AutoOperationTexts {
  /** Of the offer to do it by hand, and of its button. */
  title: TextKey;
  message: TextKey;
  button: TextKey;
  /** How it ended when the user was to do it by hand. */
  timedOut: TextKey;
  failed: TextKey;
  cancelled: TextKey;
  /** Why the program can't do it by itself. */
  checkFailed: TextKey;
  newerVersionNeeded: TextKey;
  keyStoreNotInitialized: TextKey;
  tokenNotFound: TextKey;
  tpmNotAvailable: TextKey;
  /** It has tried. */
  autoFailedTitle: TextKey;
  autoFailedMessage: TextKey;
}

export const AUTO_OPERATION_TEXTS: Record<AutoOperationType, AutoOperationTexts> = {
  enroll: {
    title: 'action.title.enroll-cert',
    message: 'action.msg.enroll-cert',
    button: 'action.actionTitle.enroll-cert',
    timedOut: 'action.enroll.error.action-timeout',
    failed: 'action.enroll.error.fail',
    cancelled: 'action.enroll.cancelled',
    checkFailed: 'notice.title.enroll-check-failure',
    newerVersionNeeded: 'notice.msg.auto-enroll-unsup-prof-vers',
    keyStoreNotInitialized: 'action.msg.auto-issue-init-hvswks',
    tokenNotFound: 'action.msg.auto-issue-token-not-found',
    tpmNotAvailable: 'action.msg.auto-issue-tpm-not-available-win',
    autoFailedTitle: 'action.title.auto-enroll-failure',
    autoFailedMessage: 'action.msg.auto-enroll-failure',
  },
  renew: {
    title: 'action.title.renew-cert',
    message: 'action.msg.renew-cert',
    button: 'action.actionTitle.renew-cert',
    timedOut: 'action.renew.error.action-timeout',
    failed: 'action.renew.error.fail',
    cancelled: 'action.renew.cancelled',
    checkFailed: 'notice.title.renew-check-failure',
    newerVersionNeeded: 'notice.msg.auto-renew-unsup-prof-vers',
    keyStoreNotInitialized: 'action.msg.auto-renew-init-hvswks',
    tokenNotFound: 'action.msg.auto-renew-token-not-found',
    tpmNotAvailable: 'action.msg.auto-renew-tpm-not-available-win',
    autoFailedTitle: 'action.title.auto-renew-failure',
    autoFailedMessage: 'action.msg.auto-renew-failure',
  },
  recover: {
    title: 'action.title.recover-key',
    message: 'action.msg.recover-key',
    button: 'action.actionTitle.recover-key',
    timedOut: 'action.recover.error.action-timeout',
    failed: 'action.recover.error.fail',
    cancelled: 'action.recover.cancelled',
    checkFailed: 'notice.title.recover-check-failure',
    newerVersionNeeded: 'notice.msg.auto-recover-unsup-prof-vers',
    keyStoreNotInitialized: 'action.msg.auto-recover-init-hvswks',
    tokenNotFound: 'action.msg.auto-recover-token-not-found',
    tpmNotAvailable: 'action.msg.auto-recover-tpm-not-available-win',
    autoFailedTitle: 'action.title.auto-recover-failure',
    autoFailedMessage: 'action.msg.auto-recover-failure',
  },
};
