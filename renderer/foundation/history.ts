import { useSyncExternalStore } from 'react';
import type { NavigationHistory } from '../kit';
import { Misc } from './misc';
import { findRoute } from './routes';

const CHANGED = 'popstate';

/** Where the main window is. Its pages have real paths under the window's one origin. */
export const windowHistory: NavigationHistory = {
  get location() {
    return window.location;
  },
  /** A path that no page has changes nothing. */
  push(path) {
    const { pathname, search } = new URL(path, window.location.href);
    if (!findRoute(pathname)) return;
    // A place without a page leads on to the next one, so nobody gets past it with "Back".
    const change = findRoute(window.location.pathname) ? 'pushState' : 'replaceState';
    window.history[change](null, '', pathname + search);
    window.dispatchEvent(new PopStateEvent(CHANGED));
  },
};

/**
 * For what takes the page away without the user's doing. An open dialog would go too, and what it shows, such as a new
 * management key, may exist nowhere else.
 */
export async function untilDialogsClose(): Promise<void> {
  while (document.querySelector('.hkw-modal')) await Misc.delay(200);
}

export function getContextPath(): string {
  return windowHistory.location.pathname;
}

function onPathChange(listener: () => void): () => void {
  window.addEventListener(CHANGED, listener);
  return () => window.removeEventListener(CHANGED, listener);
}

/** The same, and draws the component anew when the path changes. */
export function useContextPath(): string {
  return useSyncExternalStore(onPathChange, getContextPath);
}
