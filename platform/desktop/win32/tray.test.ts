import { expect, it, vi } from 'vitest';
import type { SystemThread } from './system-thread';
import { WindowsTray } from './tray';
import { TrayIcon } from './tray-icon';

const NIM_ADD = 0;
/** What the taskbar does with an icon while Windows starts, call by call. Later it has time. */
const answers: ('absent' | 'too late')[] = [];
let hasIcon = false;

vi.mock('./icon', () => ({ withIcon: (_path: string, work: (icon: bigint) => unknown) => work(1n) }));
vi.mock('./system-calls', () => ({
  Shell_NotifyIcon(change: number) {
    if (change !== NIM_ADD) return hasIcon;
    const answer = answers.shift();
    if (hasIcon || answer === 'absent') return false;
    hasIcon = true;
    return answer === undefined;
  },
}));

it.each([
  { taskbar: 'starts after the program', first: ['absent', 'absent'] },
  { taskbar: 'is too busy to answer in time', first: ['too late'] },
] as const)('the icon comes into the tray when the taskbar $taskbar', async ({ first }) => {
  vi.useFakeTimers();
  answers.push(...first);
  hasIcon = false;
  const icon = new TrayIcon(1n, 1);
  const results: boolean[] = [];
  const ask = async () => {
    results.push(icon.show('', ''));
    return Number(results.at(-1));
  };
  const log = { error: vi.fn(), warn: vi.fn(), info: vi.fn(), debug: vi.fn() };
  new WindowsTray({ ask } as unknown as SystemThread, { imagePath: '', log, quit: vi.fn() });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(results).toEqual([...first.map(() => false), true]);
  expect(log.warn).toHaveBeenCalledOnce();
});
