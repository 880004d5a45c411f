import type { CertOpsResult } from '../../../common/cert-ops-result';
import type { CertProfileRecord } from '../../../common/cert-profile';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { t } from '../../locales';
import { forgetRefused } from './begun-recoveries';
import { CertOpsBase } from './cert-ops-base';
import { CertRecoverImpl } from './cert-recover-impl';
import { CertResumeImpl } from './cert-resume-impl';
import { type EnrollChoice, enroll, finishEnrollment } from './enroll';
import { checkProfiles } from './enroll-check';
import { getTargetToken } from './key-stores';
import type { AllRecords } from './profile-checks';
import { findApprovedRequests } from './sent-requests';

const log = Logger.getLogger('CertEnrollImpl');

/** Gets new certificates for the user's profiles. */
export class CertEnrollImpl extends CertOpsBase {
  /** Throws when the web service can't be reached. */
  check(): Promise<void> {
    return checkProfiles(this.certMngr, {
      fetchMissing: async (records) => {
        forgetRefused(records.enrollments);
        const resumed = await new CertResumeImpl(this.certMngr).resumeMissing(records);
        await this.finishApproved(records);
        const recovered = await new CertRecoverImpl(this.certMngr).finishRecoveries(records, resumed);
        return new Set([...resumed, ...recovered]);
      },
      autoEnroll: (...run) => this.triggerAutoEnroll(...run),
    });
  }

  enroll(choice: EnrollChoice): Promise<CertOpsResult> {
    return enroll(this.certMngr, choice);
  }

  private async finishApproved(records: AllRecords): Promise<void> {
    for (const { matter, request } of findApprovedRequests(records)) {
      try {
        const result = await this.runAutomatically(matter, {
          token: request.token,
          isIssued: true,
          hasKey: request.keyId !== '',
          getPinText: () => t('pin-pad.auto-enroll-info-msg'),
          run: () => finishEnrollment(this.certMngr, matter.profile, request),
        });
        this.postNotifyAction(matter, result);
      } catch (error) {
        log.error(`finishApproved():${matter.profile.name}: ${Misc.getErrMsg(error)}`);
      }
    }
  }

  private async triggerAutoEnroll(
    profile: CertProfileRecord,
    keyStoreIds: readonly string[],
    userId: string,
  ): Promise<void> {
    const matter = { type: 'enroll', profile, userId } as const;
    const token = getTargetToken(keyStoreIds);
    const result = await this.runAutomatically(matter, {
      token,
      getPinText: (asksEachTime) =>
        asksEachTime
          ? t('pin-pad.auto-enroll-info-msg-prof', { profname: profile.name })
          : t('pin-pad.auto-enroll-info-msg'),
      run: (options) => this.enroll({ tokenId: token.id, profileId: profile.id, nvp: new Map(), ...options }),
    });
    this.postNotifyAction(matter, result);
  }
}
