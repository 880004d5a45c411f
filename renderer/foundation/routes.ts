import { ContextPath } from '../../common/context-path';
import type { MaybeLater } from '../kit/later';

/** The pages of the main window. Parts behind a colon reach the page as properties. */
export const ROUTES = [
  ContextPath.DASHBOARD,
  `${ContextPath.TOKENS}/:path/:id`,
  ContextPath.CERTIFICATE_PROFILES,
  `${ContextPath.ISSUED_CERTIFICATES}/:id`,
  ContextPath.SIGN_IN,
  ContextPath.KEYSTORES,
  ContextPath.SERVICES,
  ContextPath.DEVICES,
  ContextPath.DIAGNOSTICS,
  ContextPath.SETTINGS,
  ContextPath.PREFERENCES,
  ContextPath.SCRIPT_RUNNER,
  ContextPath.CLIENT_POLICY,
  ContextPath.USER,
] as const;

export type Route = (typeof ROUTES)[number];

/** What a page gets from its path; empty where its route has no such part. */
export interface PageProps {
  path: string;
  id: string;
}

export type Pages = Partial<Record<Route, MaybeLater<PageProps>>>;

/** These are offered in advanced mode. */
export const ADVANCED_PAGES = [
  ContextPath.KEYSTORES,
  ContextPath.SERVICES,
  ContextPath.DEVICES,
  ContextPath.DIAGNOSTICS,
  ContextPath.SETTINGS,
] as const;

/** Contents of the windows beside the main one, by the `target` of their address. */
export type Windows = Partial<Record<'enroll' | 'termsAndConditions' | 'pinpad' | 'question', MaybeLater>>;

export interface Contents {
  pages: Pages;
  windows: Windows;
}

/** The key of each page's title, by a part of its path. */
export const NAVI_I18N_MAP: Readonly<Record<string, string>> = {
  '/dashboard': 'dashboard.title',
  '/services': 'services.title',
  '/keystores': 'keystore.title',
  '/tokens': 'token.nav',
  '/preferences': 'preferences.title',
  '/user': 'user.title',
  '/devices': 'devices.title',
  '/diagnostics': 'diagnostics.nav',
  '/settings': 'configsettings.nav',
  '/certificate-profiles': 'profile.title',
  '/issued-certificates': 'profile.issued-certs.title',
  '/sign-in': 'sign-in.title',
};

export interface RouteMatch {
  route: Route;
  parameters: Record<string, string>;
}

export function findRoute(pathname: string): RouteMatch | undefined {
  for (const route of ROUTES) {
    const match = new URLPattern({ pathname: route }).exec({ pathname });
    if (match) return { route, parameters: match.pathname.groups as Record<string, string> };
  }
  return undefined;
}
