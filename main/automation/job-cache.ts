import { BaseCache } from '../core/cache';
import { once } from '../core/once';

/** What is kept of a job between starts of the program. */
export interface JobRecord {
  id: string;
  name: string;
  /** When the last successful run of a remembered job began. */
  lastRunIsoDate?: string;
  /** Whatever other parts keep for the job. */
  data?: Record<string, unknown>;
}

export class JobCache extends BaseCache<JobRecord> {
  static readonly getInstance = once(() => new JobCache('jobData'));
}
