import type { CertProfileRecord } from '../../../common/cert-profile';
import { t } from '../../locales';
import type { HksCert } from '../../server/records/hks-cert-manager';
import type { BaseToken } from '../../token/base-token';
import { CertOpsBase } from './cert-ops-base';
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
    const findHere = () =>
      this.certMngr
        .getCertsByTokenHash(token.hash)
        .find(({ thumbprintSha256 }) => thumbprintSha256 === issued.thumbprintSha256);
    const result = await this.runAutomatically(matter, {
      token,
      isIssued: true,
      hasKey: true,
      getPinText: () => t('pin-pad.auto-resume-info-msg'),
      run: async () => {
        // Asked of the token itself, which may have failed to answer before: no certificate is to come twice.
        await this.certMngr.loadByTokenHash(token.hash);
        if (findHere()) {
          throw new Error('The certificate is here already');
        }
        const choice = { tokenId: token.id, profileId: profile.id, hksCertId: issued.id };
        const ended = await resume(this.certMngr, choice);
        const cert = findHere();
        if (ended.success || !cert) return ended;
        // Only the web service hasn't heard of it. Who waits for it must not ask for another one.
        return { ...ended, success: true, error: '', cert, certId: cert.id };
      },
    });
    this.postNotifyAction(matter, result);
  }
}
