import type { IconDefinition } from '@fortawesome/fontawesome-svg-core';
import type { ReactNode } from 'react';

export interface NavItem {
  id: string;
  name: string;
  path?: string;
  /** Top items show the one of the two that is given, and none when both are. */
  icon?: IconDefinition;
  svgIcon?: ReactNode;
  subItems?: NavItem[];
  /** Of a sub-item: the `id` of its top item. */
  parent?: string;
  isExternalLink?: boolean;
}

export interface AppInfo {
  appIcon?: ReactNode;
  appLogo: ReactNode;
}

/** What the navigation needs of the window's history. Its owner draws it anew when the path changes. */
export interface NavigationHistory {
  readonly location: { readonly pathname: string; readonly search: string };
  push(path: string): void;
}
