import PinPad from './foundation/pin-pad/pin-pad';
import Question from './foundation/question/question';
import type { Contents } from './foundation/routes';
import CertProfiles from './screens/certificate-profiles/cert-profiles';
import IssuedCerts from './screens/certificate-profiles/issued-certs';
import ClientPolicy from './screens/client-policy/client-policy';
import Dashboard from './screens/dashboard/dashboard';
import Devices from './screens/devices/devices';
import Diagnostics from './screens/diagnostics/diagnostics';
import Enroll from './screens/enroll/enroll';
import KeyStores from './screens/keystores/key-stores';
import Preferences from './screens/preferences/preferences';
import ScriptRunner from './screens/scripts/script-runner';
import Services from './screens/services/services';
import ConfigSettings from './screens/settings/config-settings';
import SignIn from './screens/sign-in/sign-in';
import TermsAndConditions from './screens/terms/terms-and-conditions';
import Certificates from './screens/tokens/token-page';
import User from './screens/user/user';

/**
 * What each window and each path of the main window shows. All of it loads at once: that takes milliseconds, while
 * React keeps what loads later back for a third of a second.
 */
export const contents: Contents = {
  pages: {
    '/dashboard': Dashboard,
    '/tokens/:path/:id': Certificates,
    '/certificate-profiles': CertProfiles,
    '/certificate-profiles/issued-certificates/:id': IssuedCerts,
    '/sign-in': SignIn,
    '/keystores': KeyStores,
    '/services': Services,
    '/devices': Devices,
    '/diagnostics': Diagnostics,
    '/settings': ConfigSettings,
    '/preferences': Preferences,
    '/script-runner': ScriptRunner,
    '/client-policy': ClientPolicy,
    '/user': User,
  },
  windows: {
    enroll: Enroll,
    termsAndConditions: TermsAndConditions,
    pinpad: PinPad,
    question: Question,
  },
};
