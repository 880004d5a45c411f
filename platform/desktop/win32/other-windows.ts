import { FindWindowEx, GetWindowThreadProcessId, type Handle, SetWindowPos } from './system-calls';

/** Windows of other processes. */

const HWND_TOPMOST = -1;
const SWP_NOSIZE = 0x1;
const SWP_NOMOVE = 0x2;
const SWP_NOACTIVATE = 0x10;
/** Its process may be busy. */
const SWP_ASYNCWINDOWPOS = 0x4000;

/** Leaves the keyboard where it is. False when the process has no window of this title. */
export function keepAbove(processId: number, title: string): boolean {
  const window = findWindow(processId, title);
  const flags = SWP_NOSIZE | SWP_NOMOVE | SWP_NOACTIVATE | SWP_ASYNCWINDOWPOS;
  return window !== null && SetWindowPos(window, HWND_TOPMOST, 0, 0, 0, 0, flags);
}

export function findWindow(processId: number, title: string): Handle {
  let window: Handle = null;
  for (;;) {
    window = FindWindowEx(null, window, null, title);
    if (!window) return null;
    const owner = [0];
    GetWindowThreadProcessId(window, owner);
    if (owner[0] === processId) return window;
  }
}
