import type { CertOpsResult } from '../../../common/cert-ops-result';
import type { CertProfileRecord } from '../../../common/cert-profile';
import { CertStatus } from '../../../common/enums';
import { t } from '../../locales';
import { getSubjDnStr } from '../../pki/names';
import type { HksCert } from '../../server/records/hks-cert-manager';
import { certOpsHooks } from '../certops-hooks';
import type { RepeatChoice } from '../types';
import { CertOpsBase } from './cert-ops-base';
import { getTargetToken } from './key-stores';
import { NOTHING_RAN, runPostActions } from './post-actions';
import { recover } from './recover';
import { checkRecoveries } from './recover-check';

/** Brings back certificates whose keys the web service keeps. */
export class CertRecoverImpl extends CertOpsBase {
  /** Throws when a profile can't be judged, or the web service can't be reached. */
  check(): Promise<void> {
    return checkRecoveries(this.certMngr, (...run) => this.triggerAutoRecover(...run));
  }

  recover(choice: RepeatChoice): Promise<CertOpsResult> {
    return recover(this.certMngr, choice);
  }

  private async triggerAutoRecover(
    profile: CertProfileRecord,
    lost: HksCert,
    keyStoreIds: readonly string[],
    runsScripts: boolean,
  ): Promise<void> {
    const matter = { type: 'recover', profile, userId: lost.userId, existingCert: lost } as const;
    const token = getTargetToken(keyStoreIds);
    const result = await this.runAutomatically(matter, {
      token,
      isIssued: true,
      getPinText: (asksEachTime) =>
        asksEachTime
          ? t('pin-pad.auto-recover-info-msg-subj', { subject: getSubjDnStr(lost.subjectMap) })
          : t('pin-pad.auto-recover-info-msg'),
      run: () => this.recover({ tokenId: token.id, profileId: profile.id, hksCertId: lost.id }),
    });
    const certificate = this.certMngr.get(result.certId, result.tokenId);
    if (result.success && certificate) {
      if (runsScripts) {
        result.postActionResponse = await runPostActions(certificate, result, profile);
      } else {
        await certOpsHooks.scripts.removeCacheByCertSpkiHash(certificate.spkiHash);
        if (result.hkwWebStatus !== CertStatus.VALID) {
          result.postActionResponse = NOTHING_RAN;
          result.hkwWebStatus = lost.status;
        }
      }
    }
    this.postNotifyAction(matter, result);
  }
}
