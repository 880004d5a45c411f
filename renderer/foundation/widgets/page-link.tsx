import { type ReactNode, useContext } from 'react';
import { AppContext } from '../app-context';
import { instead } from '../instead';

/** Leads to another page of the main window. */
export function PageLink({ path, children }: { path: string; children: ReactNode }) {
  const { navi } = useContext(AppContext);
  return (
    <a href={path} onClick={instead(() => navi(path))}>
      {children}
    </a>
  );
}
