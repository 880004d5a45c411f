import { faArrowUpRightFromSquare } from '@fortawesome/free-solid-svg-icons';
import { type ReactNode, useContext } from 'react';
import { Icon } from '../../kit';
import { AppContext } from '../app-context';
import { instead } from '../instead';

export interface ExternalLinkProps {
  url: string;
  /** Says why the address didn't open, beside offering it to copy. */
  showError?: boolean;
  children: ReactNode;
}

/** Opens the address in the user's browser, never in the window itself. */
export function ExternalLink({ url, showError, children }: ExternalLinkProps) {
  const { openLink } = useContext(AppContext);
  return (
    <a href={url} onClick={instead(() => openLink(url, showError))}>
      {children} <Icon icon={faArrowUpRightFromSquare} />
    </a>
  );
}
