/*
 * Draws one entry of the navigation as a real anchor whose click is handled in script. A click
 * first reports the entry's id and parent to the owner, which keeps the active state, and then
 * moves the shared history or opens another window.
 */
import { faChevronRight } from '@fortawesome/free-solid-svg-icons';
import type { MouseEvent } from 'react';
import { classNames } from '../class-names';
import { Icon } from '../icon';
import type { NavItem, NavigationHistory } from './types';

export interface NavigationItemsProps extends Omit<NavItem, 'subItems'> {
  isSubItem?: boolean;
  isActive?: boolean;
  isCollapsed?: boolean;
  history: NavigationHistory;
  onClick(id: string, parent: string | undefined): void;
}

/** One link of the navigation. */
export function NavigationItems({
  id,
  name,
  path,
  icon,
  svgIcon,
  parent,
  isExternalLink,
  isSubItem,
  isActive,
  isCollapsed,
  history,
  onClick,
}: NavigationItemsProps) {
  const follow = (event: MouseEvent) => {
    event.preventDefault();
    onClick(id, parent);
    // An entry without a path still became the active one above, so a top item can open its
    // sub-items without leaving the page.
    if (path === undefined) return;
    const { pathname, search } = history.location;
    // A click on the page already shown keeps its query: at /certs?page=2 the link /certs leads to
    // /certs?page=2, but from /users to plain /certs.
    const target = path === pathname ? path + search : path;
    if (isExternalLink) window.open(target, '_blank');
    else history.push(target);
  };
  return (
    <a
      id={id}
      href={path ?? '#'}
      className={classNames('kit-nav-link', isSubItem && 'kit-nav-sub', isActive && 'kit-nav-active')}
      aria-current={isActive ? 'page' : undefined}
      onClick={follow}
    >
      {!isSubItem && Boolean(icon) !== Boolean(svgIcon) && (
        <span className="kit-nav-icon">{icon ? <Icon icon={icon} /> : svgIcon}</span>
      )}
      <span className={isCollapsed ? 'kit-visually-hidden' : 'kit-nav-name'}>{name}</span>
      {isSubItem && <Icon icon={faChevronRight} size="xs" className="kit-nav-chevron" />}
    </a>
  );
}
