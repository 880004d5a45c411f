import type { CertOpsResult } from '../../../common/cert-ops-result';
import type { CertProfileRecord } from '../../../common/cert-profile';
import { CertStatus } from '../../../common/enums';
import { notices } from '../../core/notices';
import { t } from '../../locales';
import { Certificate } from '../../pki/certificate';
import { getSubjDnStr } from '../../pki/names';
import { deletedCerts } from '../../server/records/deleted-certs';
import type { HksCert } from '../../server/records/hks-cert-manager';
import type { BaseToken } from '../../token/base-token';
import { certOpsHooks } from '../certops-hooks';
import type { RepeatChoice } from '../types';
import {
  beginRecoverCheck,
  endRecoverCheck,
  finishRecoveries,
  getOpenCheckDate,
  isBegun,
  isCardWaiting,
} from './begun-recoveries';
import { CertOpsBase } from './cert-ops-base';
import { NOTHING_RAN, runPostActions } from './post-actions';
import { type Records, readRecords } from './profile-checks';
import { recover } from './recover';
import { checkRecoveries, FAILED_CHECK_ID, getLatestValidCertificate } from './recover-check';

/** Brings back certificates whose keys the web service keeps. */
export class CertRecoverImpl extends CertOpsBase {
  /** Throws when the web service can't be reached. */
  async check(): Promise<void> {
    beginRecoverCheck();
    await this.recoverAll(await readRecords(this.certMngr));
  }

  /**
   * Goes on with what the end of the program or a failure of the web service has cut off, be it a recovery or the whole
   * check. Gives the ids of the records that it has seen to.
   */
  async finishRecoveries(records: Records, resumed: ReadonlySet<string>): Promise<string[]> {
    const seenTo = await finishRecoveries(records, resumed, (profile, lost, token) => {
      const all = records.certs.filter(({ certProfileId }) => certProfileId === profile.id);
      // The end of the program may have kept the new key from taking the place of the old one.
      const renewed = all.filter(({ isRenewed }) => isRenewed).flatMap(readCertificate);
      return this.triggerAutoRecover(profile, lost, token, lost === getLatestValidCertificate(all), renewed);
    });
    const begunAt = getOpenCheckDate();
    if (!begunAt) return seenTo;
    const certs = records.certs.filter(
      ({ id, thumbprintSha256 }) =>
        !resumed.has(id) && !seenTo.includes(id) && !deletedCerts.has(thumbprintSha256, begunAt),
    );
    return [...seenTo, ...(await this.recoverAll({ ...records, certs }))];
  }

  /** The same once another card has come. */
  async finishPending(): Promise<void> {
    if (isCardWaiting()) await this.finishRecoveries(await readRecords(this.certMngr), new Set());
  }

  recover(choice: RepeatChoice): Promise<CertOpsResult> {
    return recover(this.certMngr, choice);
  }

  /** Gives the ids of the records that it hasn't left to the user. */
  private async recoverAll(records: Records): Promise<string[]> {
    const seenTo: string[] = [];
    await checkRecoveries(records, (profile, lost, ...run) => {
      seenTo.push(lost.id);
      return this.triggerAutoRecover(profile, lost, ...run);
    });
    endRecoverCheck();
    notices.removeUnique(FAILED_CHECK_ID);
    return seenTo;
  }

  private async triggerAutoRecover(
    profile: CertProfileRecord,
    lost: HksCert,
    token: BaseToken,
    runsScripts: boolean,
    replaced?: readonly Certificate[],
  ): Promise<void> {
    const matter = { type: 'recover', profile, userId: lost.userId, existingCert: lost } as const;
    const result = await this.runAutomatically(matter, {
      token,
      replaced,
      isIssued: true,
      getPinText: (asksEachTime) =>
        asksEachTime
          ? t('pin-pad.auto-recover-info-msg-subj', { subject: getSubjDnStr(lost.subjectMap) })
          : t('pin-pad.auto-recover-info-msg'),
      run: async () => {
        if (!isBegun(lost)) throw new Error('The user has tried it himself');
        return this.recover({ tokenId: token.id, profileId: profile.id, hksCertId: lost.id });
      },
    });
    const certificate = this.findCertificate(result);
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

/** Nothing of a record without one that can be read: it must not keep another certificate away. */
function readCertificate({ cert }: HksCert): Certificate | [] {
  try {
    return cert ? Certificate.parsePEM(cert) : [];
  } catch {
    return [];
  }
}
