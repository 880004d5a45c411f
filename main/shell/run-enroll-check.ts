import { RetryJobAction } from '../automation/actions/retry-job-action';

/** Runs the job at once. It tries again until it succeeds. */
export async function runEnrollCheck(): Promise<void> {
  const run = new RetryJobAction();
  run.actionParm = { jobName: 'EnrollCheck' };
  await run.execute();
}
