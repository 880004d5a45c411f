import type { ScriptTools } from './foundation/notices/action-requests';
import PinPad from './foundation/pin-pad/pin-pad';
import type { Contents } from './foundation/routes';
import Dashboard from './screens/dashboard/dashboard';
import Diagnostics from './screens/diagnostics/diagnostics';
import Preferences from './screens/preferences/preferences';
import { getPostActionMap, ProfUtils, type RunEntry } from './screens/scripts/post-action-runs';
import { RunScripts } from './screens/scripts/run-scripts';
import ScriptRunner from './screens/scripts/script-runner';
import SignIn from './screens/sign-in/sign-in';
import Certificates from './screens/tokens/token-page';

const scriptTools: ScriptTools<RunEntry> = { RunScripts, getPostActionMap, ProfUtils };

/**
 * What each window and each path of the main window shows. All of it loads at once: that takes milliseconds, while
 * React keeps what loads later back for a third of a second.
 */
export const contents: Contents = {
  pages: {
    '/dashboard': Dashboard,
    '/tokens/:path/:id': Certificates,
    '/sign-in': SignIn,
    '/diagnostics': Diagnostics,
    '/preferences': Preferences,
    '/script-runner': ScriptRunner,
  },
  windows: {
    pinpad: PinPad,
  },
  loadScriptTools: async () => scriptTools,
};
