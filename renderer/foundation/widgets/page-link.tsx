import { type ReactNode, useContext } from 'react';
import { AppContext } from '../app-context';

/** Leads to another page of the main window. */
export function PageLink({ path, children }: { path: string; children: ReactNode }) {
  const { navi } = useContext(AppContext);
  return (
    <a
      href={path}
      onClick={(event) => {
        event.preventDefault();
        navi(path);
      }}
    >
      {children}
    </a>
  );
}
