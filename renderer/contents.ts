/*
 * Ties route paths and window names to the components that are shown for them. Those wrapped by
 * `other` or `page` come from a single module that is imported on demand, and each is passed
 * through that module's `themed` before use.
 */
import type { ComponentType } from 'react';
import PinPad from './foundation/pin-pad/pin-pad';
import Question from './foundation/question/question';
import type { Contents, PageProps } from './foundation/routes';
import { later } from './kit/later';
import Dashboard from './screens/dashboard/dashboard';

/**
 * However many pages call this, the module is evaluated once, because repeated imports of it share
 * one instance.
 */
const loadOthers = () => import('./other-contents');
type Others = Awaited<ReturnType<typeof loadOthers>>;

/**
 * Takes a function instead of a name, so that the props follow from the component found and
 * needn't be `PageProps`.
 */
const other = <Props extends object>(find: (others: Others) => ComponentType<Props>) =>
  later<Props>(async () => {
    const others = await loadOthers();
    return others.themed(find(others));
  });
/**
 * `themed` is the wrapper and no page, hence its exclusion.
 */
const page = (name: Exclude<keyof Others, 'themed'>) => other<PageProps>((others) => others[name]);

/**
 * What each window and each path of the main window shows. The dashboard comes with the window's own script, all other
 * pages right after it was drawn.
 */
export const contents: Contents = {
  pages: {
    '/dashboard': Dashboard,
    '/tokens/:path/:id': page('Certificates'),
    '/certificate-profiles': page('CertProfiles'),
    '/certificate-profiles/issued-certificates/:id': page('IssuedCerts'),
    '/sign-in': page('SignIn'),
    '/keystores': page('KeyStores'),
    '/services': page('Services'),
    '/devices': page('Devices'),
    '/diagnostics': page('Diagnostics'),
    '/settings': page('ConfigSettings'),
    '/preferences': page('Preferences'),
    '/script-runner': page('ScriptRunner'),
    '/client-policy': page('ClientPolicy'),
    '/user': page('User'),
  },
  windows: {
    enroll: other(({ Enroll }) => Enroll),
    termsAndConditions: other(({ TermsAndConditions }) => TermsAndConditions),
    pinpad: PinPad,
    question: Question,
  },
};
