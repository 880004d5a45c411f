import { desktop } from '../../platform/desktop';
import type { DesktopWindow } from '../../platform/desktop/types';

/** How long such a window stays at most. */
const STAY_MS = 60_000;
/** By then the keyboard is back, where a page has only closed another window of ours. */
const UNUSED_MS = 2000;
/** Who knows his PIN has entered it a second after the next window has come. */
const LOOK_MS = 200;

/** The PIN windows of pages that have gone. */
const leftWindows = new Set<DesktopWindow>();

/**
 * The window stays until the user has gone on, in one of `others` or elsewhere. A page that gets the keyboard back while
 * he types gets the rest of his PIN, and may have gone for just that.
 */
export function leaveOpen(window: DesktopWindow, others: ReadonlySet<DesktopWindow>): void {
  const leftMs = performance.now();
  let usedMs = leftMs;
  leftWindows.add(window);
  const look = setInterval(() => {
    const nowMs = performance.now();
    if (desktop().isDialogFocused) usedMs = nowMs;
    const hasSuccessor = [...others, ...leftWindows].some((each) => each !== window && each.isFocused);
    if (hasSuccessor || nowMs - usedMs > UNUSED_MS || nowMs - leftMs > STAY_MS) window.close();
  }, LOOK_MS);
  window.on('closed', () => {
    leftWindows.delete(window);
    clearInterval(look);
  });
}
