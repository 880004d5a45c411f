/*
 * Keeps the ids of certificates with a pending renewal in the `RenewCheck` job's record. Additions
 * and removals both pass through `change`, which replaces that list and keeps the other entries of
 * `data`.
 */
import type { PendingRenewals } from '../certops/certops-hooks';
import type { JobRecord } from './job-cache';
import { JobManager } from './job-manager';

const JOB = 'RenewCheck';

/** Kept in the record of the job that finds them. */
export const pendingRenewals: PendingRenewals = {
  getIds: async () => readIds(await JobManager.getInstance().get(JOB)),
  add: (hksCertId) => change((ids) => (ids.includes(hksCertId) ? ids : [...ids, hksCertId])),
  remove: (hksCertId) => change((ids) => ids.filter((id) => id !== hksCertId)),
};

function change(edit: (ids: string[]) => string[]): void {
  JobManager.getInstance().update(JOB, (record) => ({
    data: { ...record.data, autoRenewPending: edit(readIds(record)) },
  }));
}

function readIds(record: JobRecord | null): string[] {
  const ids = record?.data?.autoRenewPending;
  // A missing record or list counts as empty.
  return Array.isArray(ids) ? ids : [];
}
