import { Suspense, useEffect } from 'react';
import appIcon from '../../assets/icons/keyward.svg';
import { ContextPath } from '../../common/context-path';
import { Spinner } from '../kit';
import { useContextPath, windowHistory } from './history';
import { findRoute, type Pages } from './routes';

/** The frame of the main window with the page that its path names. */
export function MainWindow({ pages }: { pages: Pages }) {
  const match = findRoute(useContextPath());
  useEffect(() => {
    if (!match) windowHistory.push(ContextPath.DASHBOARD);
  }, [match]);
  const Page = match && pages[match.route];
  return (
    <div className="app-frame">
      <header className="app-header">
        <img src={appIcon} alt="" />
        Halvern Keyward
      </header>
      <main className="app-page">
        <Suspense fallback={<Spinner />}>{Page && <Page path="" id="" {...match.parameters} />}</Suspense>
      </main>
    </div>
  );
}
