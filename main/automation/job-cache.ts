import { BaseCache } from '../core/cache';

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
  private static instance: JobCache | undefined;

  static getInstance(): JobCache {
    JobCache.instance ??= new JobCache('jobData');
    return JobCache.instance;
  }
}
