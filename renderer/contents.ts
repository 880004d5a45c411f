import { later } from './foundation/later';
import type { Contents } from './foundation/routes';

/** What each window and each path of the main window shows; it is loaded when first needed. */
export const contents: Contents = {
  pages: {
    '/dashboard': later(() => import('./screens/dashboard/dashboard')),
    '/tokens/:path/:id': later(() => import('./screens/tokens/token-page')),
  },
  windows: {
    pinpad: later(() => import('./foundation/pin-pad/pin-pad')),
  },
};
