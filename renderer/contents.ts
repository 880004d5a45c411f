import PinPad from './foundation/pin-pad/pin-pad';
import type { Contents } from './foundation/routes';
import Dashboard from './screens/dashboard/dashboard';
import SignIn from './screens/sign-in/sign-in';
import Certificates from './screens/tokens/token-page';

/**
 * What each window and each path of the main window shows. All of it loads at once: that takes milliseconds, while
 * React keeps what loads later back for a third of a second.
 */
export const contents: Contents = {
  pages: {
    '/dashboard': Dashboard,
    '/tokens/:path/:id': Certificates,
    '/sign-in': SignIn,
  },
  windows: {
    pinpad: PinPad,
  },
};
