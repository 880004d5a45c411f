import { ActionRequests, type ActionRequestsProps } from '../notices/action-requests';
import { NoticeBell } from '../notices/notice-bell';
import { USER_GUIDE_LINK } from '../settings';
import { Breadcrumbs } from './breadcrumbs';
import { HelpMenu } from './help-menu';
import { UserMenu } from './user-menu';

/** The top bar of the main window. */
export function AppNavHeader(props: ActionRequestsProps) {
  return (
    <header className="app-header">
      <Breadcrumbs />
      <NoticeBell />
      <HelpMenu guide={USER_GUIDE_LINK} />
      <UserMenu />
      <ActionRequests {...props} />
    </header>
  );
}
