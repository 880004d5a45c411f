/*
 * Drives PeriodicCheck with a mocked job and collects the notices it posts. The real actions are
 * registered and connected before the tests, since a report creates its notice through them. The
 * device token is set on the shared TokenManager, so each test sets the state it needs.
 */
import { expect, it, vi } from 'vitest';
import type { Notice } from '../../../common/notice';
import { registerActions } from '../../automation/actions';
import { ActionFactory } from '../../automation/actions/action-factory';
import { NetConnException } from '../../core/errors';
import { connectNotices, type Notices } from '../../core/notices';
import type { DeviceToken } from '../../token/kinds/device-token';
import { TokenManager } from '../../token/token-manager';
import { PeriodicCheck } from './periodic-check';

const posted: Notice[] = [];
const removeUnique = vi.fn<Notices['removeUnique']>();
registerActions();
connectNotices({
  post: (notice) => void posted.push(notice),
  createAction: ActionFactory.create,
  removeUnique,
});

it('reports the fifth failure in a row, and those after it', async () => {
  TokenManager.getInstance().deviceToken = {} as DeviceToken;
  const work = vi.fn<() => Promise<void>>();
  const check = new PeriodicCheck('EnrollCheck', work);
  const fail = async (times: number, error: Error) => {
    work.mockRejectedValue(error);
    for (let i = 0; i < times; i++) await expect(check.run()).rejects.toBe(error);
  };
  // Four failures, a success and four more make eight, but never five in a row. That nothing is
  // posted shows that a success sets the count back to zero.
  await fail(4, new Error('broken'));
  work.mockResolvedValue();
  await check.run();
  await fail(4, new Error('broken'));
  expect(posted).toEqual([]);
  // The fifth in a row reaches the limit, and the sixth is reported too. Each notice takes its
  // text from the latest error, so only this one has a URL.
  await fail(1, new NetConnException('refused', 'https://service.example'));
  await fail(1, new Error('broken'));
  const common = { uniqueId: 'RetryJobAction-EnrollCheck', actionParm: { jobName: 'EnrollCheck' } };
  expect(posted).toMatchObject([
    {
      ...common,
      messageId: 'action.msg.retry-job-nw-failed',
      messageParm: { url: 'https://service.example', job: 'EnrollCheck', interval: 300 },
    },
    { ...common, messageId: 'action.msg.retry-job' },
  ]);
});

it('has nothing to do on a computer without a device token', async () => {
  TokenManager.getInstance().deviceToken = undefined;
  // This job would reject if it ran, so the plain false proves that it was never called.
  const check = new PeriodicCheck('RenewCheck', () => Promise.reject(new Error('ran')));
  expect(await check.run()).toBe(false);
  expect(removeUnique).toHaveBeenCalledWith('RetryJobAction-RenewCheck');
});
