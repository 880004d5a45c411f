import { lazy } from 'react';
import type { Contents } from './foundation/routes';

/** What each window and each path of the main window shows; it is loaded when first needed. */
export const contents: Contents = {
  pages: {
    '/dashboard': lazy(() => import('./screens/dashboard/dashboard')),
    '/tokens/:path/:id': lazy(() => import('./screens/tokens/token-page')),
  },
  windows: {
    pinpad: lazy(() => import('./foundation/pin-pad/pin-pad')),
  },
};
