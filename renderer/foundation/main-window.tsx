import { useEffect } from 'react';
import { ContextPath } from '../../common/context-path';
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
  useEffect(() => {
    if (!Page) windowHistory.push(ContextPath.DASHBOARD);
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
