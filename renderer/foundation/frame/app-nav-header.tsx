import { ActionRequests } from '../notices/action-requests';
import { NoticeBell } from '../notices/notice-bell';
import type { Pages } from '../routes';
import { USER_GUIDE_LINK } from '../settings';
import { Breadcrumbs } from './breadcrumbs';
import { HelpMenu } from './help-menu';
import { UserMenu } from './user-menu';

/** The top bar of the main window. */
export function AppNavHeader({ pages }: { pages: Pages }) {
  return (
    <header className="app-header">
      <Breadcrumbs />
      <NoticeBell />
      <HelpMenu guideLink={USER_GUIDE_LINK} />
      <UserMenu pages={pages} />
      <ActionRequests />
    </header>
  );
}
