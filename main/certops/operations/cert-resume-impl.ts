import type { CertProfileRecord } from '../../../common/cert-profile';
import { notices } from '../../core/notices';
import { t } from '../../locales';
import type { HksCert } from '../../server/records/hks-cert-manager';
import type { BaseToken } from '../../token/base-token';
import { CertOpsBase } from './cert-ops-base';
import { getUniqueId } from './offers';
import type { Records } from './profile-checks';
import { resume } from './resume';
import { resumeMissing } from './resume-check';

/** Brings certificates to their keys by itself. */
export class CertResumeImpl extends CertOpsBase {
  /** Gives the ids of the records whose keys are here while their certificates weren't. */
  resumeMissing(records: Records): Promise<ReadonlySet<string>> {
    return resumeMissing(records, (...run) => this.triggerAutoResume(...run));
  }

  private async triggerAutoResume(
    profile: CertProfileRecord,
    issued: HksCert,
    token: BaseToken,
  ): Promise<void> {
    const matter = { type: 'enroll', profile, userId: issued.userId } as const;
    const isHere = () =>
      this.certMngr
        .getCertsByTokenHash(token.hash)
        .some(({ thumbprintSha256 }) => thumbprintSha256 === issued.thumbprintSha256);
    const result = await this.runAutomatically(matter, {
      token,
      isIssued: true,
      hasKey: true,
      getPinText: () => t('pin-pad.auto-resume-info-msg'),
      run: async () => {
        // Asked of the token itself, which may have failed to answer before: no certificate is to come twice.
        await this.certMngr.loadByTokenHash(token.hash);
        if (isHere()) {
          throw new Error('The certificate is here already');
        }
        return resume(this.certMngr, { tokenId: token.id, profileId: profile.id, hksCertId: issued.id });
      },
    });
    // Only the web service hasn't heard of it.
    if (isHere() && !result.success) notices.removeUnique(getUniqueId(matter));
    else this.postNotifyAction(matter, result);
  }
}
