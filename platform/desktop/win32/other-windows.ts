import {
  FindWindowEx,
  GetWindowLong,
  GetWindowThreadProcessId,
  type Handle,
  SetWindowPos,
} from './system-calls';

/** Windows of other processes. */

const HWND_TOPMOST = -1;
const HWND_NOTOPMOST = -2;
const SWP_NOSIZE = 0x1;
const SWP_NOMOVE = 0x2;
const SWP_NOACTIVATE = 0x10;
/** Its process may be busy. */
const SWP_ASYNCWINDOWPOS = 0x4000;
const GWL_EXSTYLE = -20;
const WS_EX_TOPMOST = 0x8;

/**
 * Leaves the keyboard where it is. False when the process has no window of this title but those that lie there already:
 * several tokens can ask for their PINs.
 */
export function keepAbove(processId: number, title: string, isAbove: boolean): boolean {
  const liesAbove = (window: Handle) => (GetWindowLong(window, GWL_EXSTYLE) & WS_EX_TOPMOST) !== 0;
  const window = findWindow(processId, title, (found) => liesAbove(found) !== isAbove);
  const flags = SWP_NOSIZE | SWP_NOMOVE | SWP_NOACTIVATE | SWP_ASYNCWINDOWPOS;
  return window !== null && SetWindowPos(window, isAbove ? HWND_TOPMOST : HWND_NOTOPMOST, 0, 0, 0, 0, flags);
}

export function findWindow(processId: number, title: string, isWanted = (_window: Handle) => true): Handle {
  let window: Handle = null;
  for (;;) {
    window = FindWindowEx(null, window, null, title);
    if (!window) return null;
    const owner = [0];
    GetWindowThreadProcessId(window, owner);
    if (owner[0] === processId && isWanted(window)) return window;
  }
}
