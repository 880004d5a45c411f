import { expect, it, vi } from 'vitest';
import { ToastNotifications } from './notifications';
import { runPowerShell } from './power-shell';

vi.mock('../../host', () => ({ registry: { write() {} } }));
vi.mock('./power-shell', () => ({ runPowerShell: vi.fn() }));

it('starts one PowerShell at a time, and the end waits for the one that removes all notices', async () => {
  const calls: { tags: unknown; end: () => void }[] = [];
  vi.mocked(runPowerShell).mockImplementation((_script, { tag, tags = tag }) => {
    return new Promise((end) => calls.push({ tags, end }));
  });
  const notifications = new ToastNotifications('Test program', 'test', async () => false);
  const notices = ['A', 'B', 'C'].map((title) => notifications.create({ title, body: '' }));
  for (const notice of notices) notice.show();
  await vi.waitFor(() => expect(calls).toHaveLength(1));
  calls[0]!.end();
  await vi.waitFor(() => expect(calls).toHaveLength(2));
  for (const notice of notices) notice.close();
  const onEnd = vi.fn();
  const end = notifications.close().then(onEnd);
  calls[1]!.end();
  await vi.waitFor(() => expect(calls).toHaveLength(3));
  // The last notice was closed before its turn.
  expect(calls[2]!.tags).toEqual([calls[0]!.tags, calls[1]!.tags]);
  expect(onEnd).not.toHaveBeenCalled();
  calls[2]!.end();
  await end;
});
