import type { CertProfileRecord, HksEnrollRecord } from '../../../common/cert-profile';
import { type HksCert, HksCertManager } from '../../server/records/hks-cert-manager';
import { HksEnrollManager } from '../../server/records/hks-enroll-manager';
import { ProfileManager } from '../../server/records/profile-manager';
import type { CertManager } from '../cert-manager';
import type { AutoOperationType } from '../types';
import { postFault } from './offers';

/** What the checks go by. */
export interface Records {
  profiles: CertProfileRecord[];
  /** Each with the certificate on the token that has it. */
  certs: HksCert[];
}

/** With the user's requests for certificates. */
export interface AllRecords extends Records {
  enrollments: HksEnrollRecord[];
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

export async function readAllRecords(registry: CertManager): Promise<AllRecords> {
  const [records, enrollments] = await Promise.all([
    readRecords(registry),
    HksEnrollManager.getInstance().getAll(true),
  ]);
  return { ...records, enrollments };
}

/**
 * Never throws. The user hears of a profile that can't be judged, and it costs the others nothing: a check that fails runs
 * again every few minutes, and would ask for their PINs each time.
 */
export async function checkEach(
  type: AutoOperationType,
  profiles: readonly CertProfileRecord[],
  check: (profile: CertProfileRecord) => Promise<void>,
): Promise<void> {
  const outcomes = await Promise.allSettled(profiles.map(check));
  for (const [position, outcome] of outcomes.entries()) {
    if (outcome.status === 'rejected') postFault({ type, profile: profiles[position]! }, outcome.reason);
  }
}
