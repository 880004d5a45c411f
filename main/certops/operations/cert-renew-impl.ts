import type { CertOpsResult } from '../../../common/cert-ops-result';
import type { CertProfileRecord } from '../../../common/cert-profile';
import { t } from '../../locales';
import { getSubjDnStr } from '../../pki/names';
import type { HksCert } from '../../server/records/hks-cert-manager';
import type { RepeatChoice } from '../types';
import { CertOpsBase } from './cert-ops-base';
import { findOwnToken, getTargetToken } from './key-stores';
import { renew } from './renew';
import { checkRenewals, renewPending } from './renew-check';

/** Replaces certificates before they end. */
export class CertRenewImpl extends CertOpsBase {
  /** Throws when the web service can't be reached. */
  check(): Promise<void> {
    return checkRenewals(this.certMngr, (...run) => this.triggerAutoRenew(...run));
  }

  /** Renews what had to wait for a token that is here now. */
  autoRenewPending(): Promise<void> {
    return renewPending((...run) => this.triggerAutoRenew(...run));
  }

  renew(choice: RepeatChoice): Promise<CertOpsResult> {
    return renew(this.certMngr, choice);
  }

  private async triggerAutoRenew(
    profile: CertProfileRecord,
    old: HksCert,
    keyStoreIds: readonly string[],
  ): Promise<void> {
    const matter = { type: 'renew', profile, userId: old.userId, existingCert: old } as const;
    const token = findOwnToken(old, keyStoreIds) ?? getTargetToken(keyStoreIds);
    const { manualApproval, keyEscrowed } = profile.policy;
    // Until somebody has approved the request, and for good if he refuses it, the user would have no key at all.
    const mustStay = manualApproval && !keyEscrowed;
    const result = await this.runAutomatically(matter, {
      token,
      replaced: old.hkwCert && !mustStay ? [old.hkwCert] : [],
      getPinText: (asksEachTime) =>
        asksEachTime
          ? t('pin-pad.auto-renew-info-msg-subj', { subject: getSubjDnStr(old.subjectMap) })
          : t('pin-pad.auto-renew-info-msg'),
      run: (options) =>
        this.renew({ tokenId: token.id, profileId: profile.id, hksCertId: old.id, ...options }),
    });
    this.postNotifyAction(matter, result);
  }
}
