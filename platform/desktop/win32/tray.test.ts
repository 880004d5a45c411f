/*
 * Runs the Windows surface with its real tray icon against a simulated taskbar, and checks that
 * repeated attempts bring the icon in. The mocked thread answers a request with what the icon's
 * show method returns and notes it in results. The mocks and the test share answers, results and
 * hasIcon, so they are reset before each round, and fake timers let the pauses pass at once.
 */
import { expect, it, vi } from 'vitest';
import type { SurfaceOptions } from '../surface';
import { WindowsSurface } from './surface';
import type { SystemThreadOptions } from './system-thread';
import { TrayIcon } from './tray-icon';

const NIM_ADD = 0;
/** What the taskbar does with an icon while Windows starts, call by call. Later it has time. */
const answers: ('absent' | 'too late')[] = [];
let hasIcon = false;

const results: boolean[] = [];
let tell: SystemThreadOptions['onEvent'];

vi.mock('./system-thread', () => ({
  SystemThread: class {
    private readonly icon = new TrayIcon(1n, 1);
    constructor({ onEvent }: SystemThreadOptions) {
      tell = onEvent;
    }
    async ask(): Promise<number> {
      results.push(this.icon.show('', ''));
      return Number(results.at(-1));
    }
  },
}));
vi.mock('./icon', () => ({ withIcon: (_path: string, work: (icon: bigint) => unknown) => work(1n) }));
vi.mock('./system-calls', () => ({
  Shell_NotifyIcon(change: number) {
    // A change succeeds only once the taskbar has the icon. After "too late" it has the icon
    // although the call said false, so the next attempt already succeeds here.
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
] as const)(
  'the icon comes into the tray when the taskbar $taskbar, and when a new one does',
  async ({ first }) => {
    vi.useFakeTimers();
    const log = { error: vi.fn(), warn: vi.fn(), info: vi.fn(), debug: vi.fn() };
    const surface = new WindowsSurface({ log } as unknown as SurfaceOptions);
    const isNew = () => {
      answers.push(...first);
      results.length = 0;
      hasIcon = false;
    };
    const expectIcon = async () => {
      await vi.advanceTimersByTimeAsync(60_000);
      // For two times "absent" the attempts give false, false, true. One more attempt within the
      // minute would make the list too long.
      expect(results).toEqual([...first.map(() => false), true]);
    };
    isNew();
    surface.createTray('');
    await expectIcon();
    expect(log.warn).toHaveBeenCalledOnce();
    isNew();
    tell('taskbar');
    await expectIcon();
  },
);
