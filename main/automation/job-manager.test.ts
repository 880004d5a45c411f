/*
 * Checks when `JobManager` runs its jobs, on a fake clock with a fixed start. The tests register a
 * mock under a job's name, schedule an entry and move the clock by exact amounts. They use the
 * asynchronous timer calls because a job's next timer is set after its run has settled, which
 * takes promises as well as time. The job cache is shared between tests and therefore emptied
 * before each, while the manager is made anew.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { JobConfig } from '../../common/configuration';
import { Notice } from '../../common/notice';
import { ConfigManager } from '../core/config/config-manager';
import { JobCache } from './job-cache';
import { JobManager } from './job-manager';
import './notices/notice-surface.fixture';
import { NotifyManager } from './notices/notify-manager';

const HOUR_MS = 3_600_000;
/**
 * This name is among the retried checks, so a failure leads to the short retry interval instead of
 * the next day.
 */
const daily: JobConfig = {
  name: 'EnrollCheck',
  enable: true,
  intervalSec: 86_400,
  rememberLast: true,
  randomSec: 0,
};

let jobs: JobManager;

beforeEach(() => {
  ConfigManager.getInstance();
  vi.useFakeTimers({ now: new Date('2026-03-01T12:00:00Z') });
  JobCache.getInstance().removeAll();
  // Fixes a random first delay at half of `randomSec`.
  vi.spyOn(Math, 'random').mockReturnValue(0.5);
  // Not the shared instance, which would keep functions, timers and waits from one test to the
  // next.
  jobs = new JobManager();
});

afterEach(() => {
  // Comes before the return to real timers, since the pending ones belong to the fake clock.
  jobs.stopAll();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

it('resumes a remembered schedule where the last successful run left it', async () => {
  const job = vi.fn(async () => {});
  jobs.register(daily.name, job);
  // 23 of the 24 hours have passed, so one is left: 86,400,000 - 82,800,000 = 3,600,000 ms.
  jobs.updateLastRun(daily.name, new Date(Date.now() - 23 * HOUR_MS).toISOString());
  jobs.execute(daily);
  await vi.advanceTimersByTimeAsync(HOUR_MS - 1);
  expect(job).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(job).toHaveBeenCalledTimes(1);
  // The record holds the start of the run, one hour after the start of the clock.
  expect((await jobs.get(daily.name))?.lastRunIsoDate).toBe('2026-03-01T13:00:00.000Z');
  await vi.advanceTimersByTimeAsync(24 * HOUR_MS);
  expect(job).toHaveBeenCalledTimes(2);
});

it('runs a failed check again every retry interval until it succeeds, and keeps the data of its record', async () => {
  // Fails twice and then succeeds, which puts the runs at 0, 300 and 600 seconds.
  const job = vi
    .fn(async () => {})
    .mockRejectedValueOnce(new Error('offline'))
    .mockRejectedValueOnce(new Error('offline'));
  jobs.register(daily.name, job);
  jobs.set(daily.name, { id: daily.name, name: daily.name, data: { pending: ['a'] } });
  jobs.execute(daily);
  for (const calls of [1, 2, 3]) {
    await vi.advanceTimersByTimeAsync(0);
    expect(job).toHaveBeenCalledTimes(calls);
    // The failure has rewritten the record to clear the last run; the other data in it must
    // survive that.
    if (calls === 1) expect(await jobs.get(daily.name)).toMatchObject({ data: { pending: ['a'] } });
    await vi.advanceTimersByTimeAsync(300_000);
  }
  // Back on the configured schedule: a random first delay of up to an hour, then once a day.
  await vi.advanceTimersByTimeAsync(HOUR_MS);
  expect(job).toHaveBeenCalledTimes(4);
  // Ends before a day has passed since the fourth run. At the retry interval there would have been
  // many more calls by now.
  await vi.advanceTimersByTimeAsync(22 * HOUR_MS);
  expect(job).toHaveBeenCalledTimes(4);
});

it('goes on retrying a check that kept failing when the program ended, and withdraws its notice', async () => {
  const job = vi.fn(async () => {}).mockRejectedValueOnce(new Error('offline'));
  jobs.register(daily.name, job);
  // By itself, a last run of just now would put the next one off for a day. The notice makes
  // `executeAll` use the entry from `toRetry`, which ignores the last run and starts at once.
  jobs.updateLastRun(daily.name, new Date().toISOString());
  const notices = NotifyManager.getInstance();
  await notices.setNotification(Notice.create({ uniqueId: 'RetryJobAction-EnrollCheck' }));
  jobs.executeAll();
  await vi.advanceTimersByTimeAsync(0);
  expect(job).toHaveBeenCalledTimes(1);
  expect(await notices.getAll()).toHaveLength(1);
  await vi.advanceTimersByTimeAsync(300_000);
  expect(job).toHaveBeenCalledTimes(2);
  expect(await notices.getAll()).toEqual([]);
});

describe('A weekly job', () => {
  // Not a retried check, so its runs end in `finish`, where an unanswered run waits longer each
  // time.
  const weekly = { ...daily, name: 'DeviceCertReissue', intervalSec: 7 * 86_400 };
  const WEEK_MS = 7 * 24 * HOUR_MS;

  it('that gets no answer runs again soon, and then ever more rarely', async () => {
    let isAnswered = false;
    const minutes: number[] = [];
    let lastMs = Date.now();
    jobs.register(weekly.name, async () => {
      minutes.push((Date.now() - lastMs) / 60_000);
      lastMs = Date.now();
      return isAnswered;
    });
    jobs.execute(weekly);
    await vi.advanceTimersByTimeAsync(4 * HOUR_MS);
    // The wait doubles from 5 minutes and is capped at 60: 5, 10, 20, 40, then 60 instead of 80.
    // The runs fall at minutes 0, 5, 15, 35, 75, 135 and 195; the next, at 255, is past the four
    // hours.
    expect(minutes.splice(0)).toEqual([0, 5, 10, 20, 40, 60, 60]);
    // Otherwise the next start of the program would not run it at once.
    expect((await jobs.get(weekly.name))?.lastRunIsoDate).toBeUndefined();
    isAnswered = true;
    await vi.advanceTimersByTimeAsync(HOUR_MS);
    isAnswered = false;
    await vi.advanceTimersByTimeAsync(WEEK_MS);
    // The answered run at minute 255 clears the wait, so after the week the series starts at 5
    // minutes again.
    expect(minutes.slice(0, 3)).toEqual([60, WEEK_MS / 60_000, 5]);
  });

  it('that got no answer before the computer slept runs again soon after it has woken', async () => {
    const job = vi.fn(async () => false);
    jobs.register(weekly.name, job);
    jobs.execute(weekly);
    await vi.advanceTimersByTimeAsync(HOUR_MS);
    job.mockClear();
    // Moves the date but fires no timer, much like sleep. The run that was due at minute 75 then
    // comes about 20 hours late, and `schedule` drops the wait of 40 minutes.
    vi.setSystemTime(Date.now() + 20 * HOUR_MS);
    await vi.advanceTimersToNextTimerAsync();
    // Five minutes, the first wait. Had the old one been kept, the next would be 60 minutes.
    await vi.advanceTimersByTimeAsync(HOUR_MS / 12);
    expect(job).toHaveBeenCalledTimes(2);
  });

  it('that is refused waits for its next week', async () => {
    // Throwing counts as an answer, unlike giving false: the last run is recorded and the whole
    // interval applies.
    const job = vi.fn(async () => {}).mockRejectedValueOnce(new Error('refused'));
    jobs.register(weekly.name, job);
    jobs.execute(weekly);
    await vi.advanceTimersByTimeAsync(WEEK_MS - 1);
    expect(job).toHaveBeenCalledTimes(1);
    expect((await jobs.get(weekly.name))?.lastRunIsoDate).toBeDefined();
    await vi.advanceTimersByTimeAsync(1);
    expect(job).toHaveBeenCalledTimes(2);
  });
});

it('skips a run while the previous one is going, and schedules a job once', async () => {
  let finish = () => {};
  const job = vi.fn(
    () =>
      new Promise<void>((resolve) => {
        // Keeps the latest run open until the test calls `finish`.
        finish = resolve;
      }),
  );
  const entry = { ...daily, name: 'TokenPeriodic', intervalSec: 5, rememberLast: false };
  jobs.register(entry.name, job);
  jobs.execute(entry);
  jobs.execute(entry);
  await vi.advanceTimersByTimeAsync(12_000);
  expect(job).toHaveBeenCalledTimes(1);
  // The five seconds count from the end of this run. The second run then stays open for the
  // request below.
  finish();
  await vi.advanceTimersByTimeAsync(5_000);
  expect(job).toHaveBeenCalledTimes(2);
  // Who asks for a run gets one of his own.
  void jobs.executeNow(entry);
  await vi.advanceTimersByTimeAsync(0);
  expect(job).toHaveBeenCalledTimes(2);
  finish();
  await vi.advanceTimersByTimeAsync(0);
  expect(job).toHaveBeenCalledTimes(3);
});

it('waits for an interval that is longer than timers go', async () => {
  const job = vi.fn(async () => {});
  // 30 days are 2,592,000,000 ms, more than the 2,147,483,647 that a timer can take. Passed on
  // unchanged, the delay would make the job run at once.
  const monthly = { ...daily, name: 'TokenPeriodic', intervalSec: 30 * 86_400 };
  jobs.register(monthly.name, job);
  jobs.updateLastRun(monthly.name, new Date().toISOString());
  jobs.execute(monthly);
  await vi.advanceTimersByTimeAsync(24 * 24 * HOUR_MS);
  expect(job).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(24 * 24 * HOUR_MS);
  expect(job).toHaveBeenCalledTimes(1);
});

it('runs at the start a job whose last run lies in the future, since the clock ran ahead', async () => {
  const job = vi.fn(async () => {});
  jobs.register(daily.name, job);
  // The time since the last run comes out negative, so `firstDelayMs` turns to the random delay,
  // which is 0 here. Counting with it would mean a wait of 366 days.
  jobs.updateLastRun(daily.name, new Date(Date.now() + 365 * 24 * HOUR_MS).toISOString());
  jobs.execute(daily);
  await vi.advanceTimersByTimeAsync(0);
  expect(job).toHaveBeenCalledTimes(1);
  expect((await jobs.get(daily.name))?.lastRunIsoDate).toBe('2026-03-01T12:00:00.000Z');
});

it.each([0, -1])('retries a failed check also with the interval %d', async (netErrRetryIntrvlSec) => {
  const config = ConfigManager.getInstance().getConfig();
  // Copies the configuration instead of changing it, so that restoring the mock brings back the
  // old values.
  const setting = { ...config.setting, job: { netErrRetryIntrvlSec } };
  vi.spyOn(ConfigManager.getInstance(), 'getConfig').mockReturnValue({ ...config, setting });
  const job = vi.fn(async () => {}).mockRejectedValueOnce(new Error('offline'));
  jobs.register(daily.name, job);
  jobs.execute(daily);
  await vi.advanceTimersByTimeAsync(299_000);
  expect(job).toHaveBeenCalledTimes(1);
  await vi.advanceTimersByTimeAsync(1_000);
  expect(job).toHaveBeenCalledTimes(2);
});

it.each([
  { name: 'an interval of 0', entry: { ...daily, intervalSec: 0 }, error: /name and intervalSec/ },
  {
    name: 'a job that nobody provides',
    entry: { ...daily, name: 'ClientPolicyCheck' },
    error: /Job ClientPolicyCheck is not implemented/,
  },
])('refuses $name', ({ entry, error }) => {
  expect(() => jobs.execute(entry)).toThrow(error);
  // With an interval of 1 both entries pass the first check, and a disabled job returns before its
  // function is looked up.
  expect(() => jobs.execute({ ...entry, intervalSec: 1, enable: false })).not.toThrow();
});
