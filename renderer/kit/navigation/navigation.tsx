/*
 * Draws the side bar: a header with the collapse control, the groups of links, and the brand at
 * the foot. The active entry is held here and set from two sides, by a click on a link and by the
 * window's path whenever that changes. Collapsing also has two sources, the control and the
 * pointer, and both pass through one function that tells the owner. A collapsed bar opens while
 * the pointer is over it and closes again when the pointer leaves.
 */
import { faAngleLeft, faAngleRight } from '@fortawesome/free-solid-svg-icons';
import { type MouseEvent, useLayoutEffect, useState } from 'react';
import { classNames } from '../class-names';
import { controlLocale } from '../control-locales';
import { Icon } from '../icon';
import { BrandMark, BrandName } from './brand';
import { NavigationItems } from './navigation-items';
import type { AppInfo, NavItem, NavigationHistory } from './types';
import './navigation.css';

export interface NavigationProps {
  appNavigation: NavItem[];
  history: NavigationHistory;
  header?: AppInfo;
  displayBranding?: boolean;
  /** Told the new state whenever a click or the pointer collapses or opens the bar. */
  onChange?(isCollapsed: boolean): void;
}

/**
 * Serves as the button's id and as the mark by which the pointer handler recognises the button.
 */
const COLLAPSE_CONTROL = 'collapse-icon';
const defaultHeader: AppInfo = { appIcon: <BrandMark />, appLogo: <BrandName /> };

/** Sub-items come before their own top item, and an equal path before one that merely occurs in the window's. */
function findActiveItem(items: NavItem[], pathname: string): NavItem | undefined {
  // Order decides between matches. If a top item and its sub-item both have /certs, the sub-item
  // is found first; at /certs/5 no path is equal, so the first one contained in it, such as
  // /certs, is taken.
  const all = items.flatMap((item) => [...(item.subItems ?? []), item]);
  return (
    all.find(({ path }) => path === pathname) ??
    all.find(({ path }) => path !== undefined && pathname.includes(path))
  );
}

export function Navigation({
  appNavigation,
  history,
  header = defaultHeader,
  displayBranding = true,
  onChange,
}: NavigationProps) {
  // `openParent` is the id of the top item whose sub-item is active, or empty when a top item
  // itself is.
  const [{ active, openParent }, setActive] = useState({ active: '', openParent: '' });
  const [isCollapsed, setCollapsed] = useState(false);
  // True only while an opening by the pointer lasts, so that leaving does not collapse a bar that
  // was opened by a click.
  const [isPointerOpened, setPointerOpened] = useState(false);
  const { pathname } = history.location;

  // Runs before the browser paints, so the old entry is not seen marked on the new page. The list
  // is compared by identity: a new array runs this again and replaces what a click had chosen.
  useLayoutEffect(() => {
    const item = findActiveItem(appNavigation, pathname);
    // A path that matches no entry leaves the last choice standing.
    if (item) setActive({ active: item.id, openParent: item.parent ?? '' });
  }, [appNavigation, pathname]);

  const collapse = (collapsed: boolean) => {
    setCollapsed(collapsed);
    onChange?.(collapsed);
  };
  const onPointerEnter = (event: MouseEvent) => {
    // Whoever comes over the control wants to click it: the bar must not move away under the pointer.
    const isOnControl = (event.target as Element).id === COLLAPSE_CONTROL;
    if (!isCollapsed || isPointerOpened || isOnControl) return;
    setPointerOpened(true);
    collapse(false);
  };
  const onPointerLeave = () => {
    if (!isPointerOpened) return;
    setPointerOpened(false);
    collapse(true);
  };

  const link = {
    history,
    isCollapsed,
    // A top item has no parent, so its click empties `openParent` and thereby closes the group
    // that was open.
    onClick: (id: string, parent = '') => setActive({ active: id, openParent: parent }),
  };
  const { show, hide } = controlLocale.global ?? {};

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the pointer only brings a collapsed bar back; the control does the same for the keyboard.
    <div
      className={classNames('kit-nav', isCollapsed && 'kit-nav-collapsed')}
      onMouseEnter={onPointerEnter}
      onMouseLeave={onPointerLeave}
    >
      <div className="kit-nav-header">
        <div className="kit-nav-pictures" aria-hidden="true">
          {header.appIcon && <span className="kit-nav-app-icon">{header.appIcon}</span>}
          {!isCollapsed && <span className="kit-nav-app-logo">{header.appLogo}</span>}
        </div>
        {header.appIcon && (
          <button
            type="button"
            id={COLLAPSE_CONTROL}
            aria-label={isCollapsed ? show : hide}
            aria-expanded={!isCollapsed}
            onClick={() => collapse(!isCollapsed)}
          >
            <Icon icon={isCollapsed ? faAngleRight : faAngleLeft} />
          </button>
        )}
      </div>
      <nav className="kit-nav-items" aria-label="Main App navigation">
        {appNavigation.map(({ subItems, ...item }) => {
          // A group counts as active through its own id or through that of its active sub-item,
          // which keeps it open while one of its sub-items is chosen.
          const isActive = active === item.id || openParent === item.id;
          return (
            <div
              key={item.id}
              className={classNames('kit-nav-group', isActive && subItems && 'kit-nav-open')}
            >
              <NavigationItems {...item} {...link} isActive={isActive} />
              {isActive &&
                !isCollapsed &&
                subItems?.map(({ subItems: _, ...subItem }) => (
                  <NavigationItems
                    key={subItem.id}
                    {...subItem}
                    {...link}
                    isSubItem
                    isActive={
                      active === subItem.id || (subItem.path === item.path && active === subItem.parent)
                    }
                  />
                ))}
            </div>
          );
        })}
      </nav>
      {displayBranding && (
        <div className="kit-nav-brand" aria-hidden="true">
          <BrandMark />
          {!isCollapsed && <BrandName />}
        </div>
      )}
    </div>
  );
}
