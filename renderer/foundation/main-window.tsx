import { useContext, useEffectEvent, useLayoutEffect, useReducer } from 'react';
import { ContextPath } from '../../common/context-path';
import { AppContext } from './app-context';
import { AppNav } from './frame/app-nav';
import { AppNavHeader } from './frame/app-nav-header';
import { useContextPath, windowHistory } from './history';
import { KeyStoreNews } from './key-store-switch';
import { findRoute, type Pages } from './routes';
import './frame/frame.css';

/** The frame of the main window with the page that its path names. */
export function MainWindow({ pages }: { pages: Pages }) {
  const match = findRoute(useContextPath());
  const Page = match && pages[match.route];
  const { tokens } = useContext(AppContext);
  const [, drawAgain] = useReducer((count: number) => count + 1, 0);
  const goToFirstPage = useEffectEvent(() => {
    // The window was loaded anew and stays where it was, unless that was at a token which has gone.
    const path = new URLSearchParams(window.location.search).get('page');
    const last = path ? findRoute(path) : undefined;
    const hasToken = !last?.parameters.path || tokens.some(({ id }) => id === last.parameters.id);
    const isThere = last && pages[last.route] && hasToken;
    windowHistory.push(isThere ? path! : ContextPath.DASHBOARD);
    // Nobody listens for a new path yet, and the window would show its frame alone for a moment.
    drawAgain();
  });
  useLayoutEffect(() => {
    if (!Page) goToFirstPage();
  }, [Page]);
  return (
    <div className="app-frame">
      <KeyStoreNews />
      <AppNav pages={pages} />
      <div className="app-column">
        <AppNavHeader pages={pages} />
        <main className="app-page">{Page && <Page path="" id="" {...match.parameters} />}</main>
      </div>
    </div>
  );
}
