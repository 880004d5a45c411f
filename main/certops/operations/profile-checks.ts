import type { CertProfileRecord, HksEnrollRecord } from '../../../common/cert-profile';
import { type HksCert, HksCertManager } from '../../server/records/hks-cert-manager';
import { HksEnrollManager } from '../../server/records/hks-enroll-manager';
import { ProfileManager } from '../../server/records/profile-manager';
import type { CertManager } from '../cert-manager';

/** What the checks go by. */
export interface Records {
  profiles: CertProfileRecord[];
  /** Each with the certificate on the token that has it. */
  certs: HksCert[];
}

/** Brings the records and the registry up to date. */
export async function readRecords(registry: CertManager): Promise<Records> {
  const certManager = HksCertManager.getInstance();
  const answers = [certManager.getAll(true), ProfileManager.getInstance().getAll(true)] as const;
  // The web service answers one question after the other: the tokens are read while it is at the next.
  const loaded = Promise.race(answers).then(() => registry.load());
  const [, profiles] = await Promise.all([...answers, loaded]);
  return { profiles, certs: await certManager.getAll(false, true) };
}

/** The same with the user's requests for certificates. */
export async function readAllRecords(
  registry: CertManager,
): Promise<Records & { enrollments: HksEnrollRecord[] }> {
  const [records, enrollments] = await Promise.all([
    readRecords(registry),
    HksEnrollManager.getInstance().getAll(true),
  ]);
  return { ...records, enrollments };
}

/**
 * Gives the profiles for which `check` answers true. One that can't be judged fails them all, once all have been seen
 * to.
 */
export async function checkEach(
  profiles: readonly CertProfileRecord[],
  check: (profile: CertProfileRecord) => Promise<unknown>,
): Promise<CertProfileRecord[]> {
  const outcomes = await Promise.allSettled(profiles.map(check));
  const failure = outcomes.find((outcome) => outcome.status === 'rejected');
  if (failure) throw failure.reason;
  return profiles.filter((_, position) => {
    const outcome = outcomes[position]!;
    return outcome.status === 'fulfilled' && outcome.value === true;
  });
}
