import { useSyncExternalStore } from 'react';
import type { NavigationHistory } from '../kit';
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
    window.history.pushState(null, '', pathname + search);
    window.dispatchEvent(new PopStateEvent(CHANGED));
  },
};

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
