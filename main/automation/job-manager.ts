import { isDeepStrictEqual } from 'node:util';
import type { JobConfig } from '../../common/configuration';
import { ActionType } from '../../common/enums';
import { uniqueActionId } from '../../common/notice';
import { runFor } from '../core/caller';
import { ConfigManager } from '../core/config/config-manager';
import { Logger } from '../core/logger';
import { Misc } from '../core/misc';
import { once } from '../core/once';
import { program } from '../core/program';
import { getRetryIntervalSec } from '../core/retry-interval';
import { JobCache, type JobRecord } from './job-cache';
import { NotifyManager } from './notices/notify-manager';

const log = Logger.getLogger('JobManager');

/** A job fails by throwing. One that gives false got no answer or had nothing to go by, and counts as not run. */
export type JobFunction = () => Promise<unknown>;

type Outcome = 'done' | 'failed' | 'unanswered';

/** Longer timers go off at once. */
const LONGEST_TIMER_MS = 2 ** 31 - 1;

/** After a failure these run at the short retry interval until they succeed. */
const RETRIED_JOBS = ['EnrollCheck', 'RenewCheck'];

/** Wi-Fi often comes some seconds after the program, and some computers are soon off again. */
const FIRST_WAIT_MS = 300_000;
/** Many computers reach their services only once somebody has signed in to a VPN. */
const LONGEST_WAIT_MS = 3_600_000;

/** Runs the periodic work of the `jobs` setting. No two runs of one job overlap. */
export class JobManager {
  static readonly getInstance = once(() => new JobManager());
  private readonly functions = new Map<string, JobFunction>();
  /** That of each job's next run. While it runs, the last one still stands here. */
  private readonly timers = new Map<string, NodeJS.Timeout>();
  private readonly runningJobs = new Map<string, Promise<void>>();
  /** How long each job that got no answer waits for its next run. */
  private readonly waitsMs = new Map<string, number>();

  constructor(private readonly cache = JobCache.getInstance()) {}

  /** Says what a job does. Entries of the setting without a function are skipped. */
  register(jobName: string, job: JobFunction): void {
    this.functions.set(jobName, job);
  }

  executeAll(): void {
    const { jobs } = ConfigManager.getInstance().getConfig();
    if (!Array.isArray(jobs)) {
      throw new Error('Invalid jobs configuration in config.json. It needs to be an array.');
    }
    for (const job of jobs) {
      try {
        this.execute(hasRetryNotice(job) ? toRetry(job) : job);
      } catch (error) {
        log.warn(`executeAll():${job?.name}: ${Misc.getErrMsg(error)}`);
      }
    }
  }

  execute(job: JobConfig): void {
    if (!job.name || !(job.intervalSec > 0)) {
      throw new Error('Invalid job configuration in config.json. Job needs to have a name and intervalSec.');
    }
    if (!job.enable) {
      log.warn(`execute():${job.name} is disabled`);
      return;
    }
    if (this.timers.has(job.name)) {
      log.warn(`execute():${job.name} is scheduled already`);
      return;
    }
    this.functionOf(job);
    this.schedule(job, this.firstDelayMs(job));
  }

  /** Runs the job once, beside its schedule: after a run that may have passed by what somebody wants now. */
  async executeNow(job: JobConfig): Promise<void> {
    this.functionOf(job);
    await this.runningJobs.get(job.name);
    await this.run(job);
  }

  stopJob(jobName: string): void {
    const timer = this.timers.get(jobName);
    if (timer === undefined) log.warn(`stopJob():${jobName} is not scheduled`);
    clearTimeout(timer);
    this.timers.delete(jobName);
  }

  stopAll(): void {
    for (const jobName of [...this.timers.keys()]) this.stopJob(jobName);
  }

  async get(id: string): Promise<JobRecord | null> {
    return this.cache.get(id);
  }

  set(id: string, record: JobRecord): void {
    this.cache.set(id, record);
    this.cache.save();
  }

  updateLastRun(jobName: string, lastRunIsoDate: string | undefined): void {
    this.update(jobName, () => ({ lastRunIsoDate }));
  }

  /** The end of the program has cut them off: the next start runs them at once. */
  repeatChecks(): void {
    for (const name of RETRIED_JOBS) this.updateLastRun(name, new Date(0).toISOString());
  }

  /** Reads and writes in one go: whoever changes another part of the record meanwhile would undo this change. */
  update(jobName: string, change: (record: JobRecord) => Partial<JobRecord>): void {
    const record = { id: jobName, name: jobName, ...this.cache.get(jobName) };
    this.set(jobName, { ...record, ...change(record) });
  }

  private functionOf({ name }: JobConfig): JobFunction {
    const job = this.functions.get(name);
    if (!job) throw new Error(`Job ${name} is not implemented.`);
    return job;
  }

  private firstDelayMs(job: JobConfig): number {
    const lastRun = job.rememberLast ? this.cache.get(job.name)?.lastRunIsoDate : undefined;
    const sinceMs = Date.now() - Date.parse(lastRun ?? '');
    // A clock that ran ahead and was set right lets the last run lie in the future: that says nothing.
    return sinceMs >= 0 ? intervalMs(job) - sinceMs : Math.floor(Math.random() * job.randomSec * 1000);
  }

  private schedule(job: JobConfig, delayMs: number): void {
    clearTimeout(this.timers.get(job.name));
    const timerMs = delayMs > 0 ? Math.min(delayMs, LONGEST_TIMER_MS) : 0;
    const dueAt = Date.now() + timerMs;
    const run = () => {
      // The computer has slept, and its Wi-Fi comes late as after a start.
      if (Date.now() > dueAt + FIRST_WAIT_MS) this.waitsMs.delete(job.name);
      void this.run(job);
    };
    this.timers.set(job.name, setTimeout(run, timerMs));
  }

  private async run(job: JobConfig): Promise<void> {
    const { name } = job;
    if (this.runningJobs.has(name)) {
      log.warn(`run():${name} is still running, skipping this run`);
      return;
    }
    const running = this.runAlone(job).finally(() => this.runningJobs.delete(name));
    this.runningJobs.set(name, running);
    await running;
  }

  private async runAlone(job: JobConfig): Promise<void> {
    const { name } = job;
    try {
      const startedAt = new Date().toISOString();
      const outcome = await this.outcomeOf(job);
      if (program.isEnding) return;
      if (RETRIED_JOBS.includes(name)) this.finishCheck(job, startedAt, outcome === 'done');
      else this.finish(job, startedAt, outcome !== 'unanswered');
    } catch (error) {
      log.error(`run():${name}: ${Misc.getErrMsg(error)}`);
    }
  }

  private async outcomeOf(job: JobConfig): Promise<Outcome> {
    try {
      // The timer may have been set while somebody's request was being served.
      const answer = await runFor({ kind: 'schedule' }, this.functionOf(job));
      return answer === false ? 'unanswered' : 'done';
    } catch (error) {
      log.error(`run():${job.name} failed: ${Misc.getErrMsg(error)}`);
      return 'failed';
    }
  }

  /** A failure counts as a run too: whoever has refused once would refuse again within the hour. */
  private finish(job: JobConfig, startedAt: string, isAnswered: boolean): void {
    const { name, rememberLast } = job;
    if (rememberLast && isAnswered) this.updateLastRun(name, startedAt);
    if (isAnswered) this.waitsMs.delete(name);
    const delayMs = isAnswered ? intervalMs(job) : Math.min(intervalMs(job), this.nextWaitMs(name));
    // Unless somebody has stopped it meanwhile.
    if (this.timers.has(name)) this.schedule(job, delayMs);
  }

  private nextWaitMs(name: string): number {
    const lastMs = this.waitsMs.get(name);
    const nextMs = lastMs === undefined ? FIRST_WAIT_MS : Math.min(lastMs * 2, LONGEST_WAIT_MS);
    this.waitsMs.set(name, nextMs);
    return nextMs;
  }

  private finishCheck(job: JobConfig, startedAt: string, isSuccess: boolean): void {
    const { name, rememberLast } = job;
    if (rememberLast) this.updateLastRun(name, isSuccess ? startedAt : undefined);
    if (this.timers.has(name)) this.rescheduleJob(job, isSuccess);
    if (isSuccess) NotifyManager.getInstance().removeUnique(retryNoticeId(name));
  }

  /** Checks are tried again soon after a failure. Their entry in the settings holds anew after each success. */
  private rescheduleJob(job: JobConfig, isSuccess: boolean): void {
    const { name } = job;
    const { jobs } = ConfigManager.getInstance().getConfig();
    const next = isSuccess ? (jobs.find((each) => each.name === name) ?? job) : toRetry(job);
    if (isSuccess && !isDeepStrictEqual(next, job)) {
      this.stopJob(name);
      this.execute(next);
    } else this.schedule(next, intervalMs(next));
  }
}

/** The job as it runs after a failure: soon, and from now on. */
export function toRetry(job: JobConfig): JobConfig {
  return { ...job, randomSec: 0, rememberLast: false, intervalSec: getRetryIntervalSec() };
}

const retryNoticeId = (jobName: string) => uniqueActionId(ActionType.RetryJobAction, jobName);

/** The program ended while the job kept failing. */
function hasRetryNotice({ name }: JobConfig): boolean {
  return (
    RETRIED_JOBS.includes(name) &&
    NotifyManager.getInstance().getByUniqueId(retryNoticeId(name)) !== undefined
  );
}

const intervalMs = ({ intervalSec }: JobConfig) => intervalSec * 1000;
