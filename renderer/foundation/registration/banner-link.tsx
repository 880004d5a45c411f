import { faArrowUpRightFromSquare } from '@fortawesome/free-solid-svg-icons';
import { Icon } from '../../kit';
import { TextButton } from '../widgets';

export interface BannerLinkProps {
  label: string;
  /** Keeps the keyboard's focus, unlike `disabled`. */
  isBusy?: boolean;
  onClick(): void;
}

/** What a banner asks the user to do, on a line of its own. */
export function BannerLink({ label, isBusy = false, onClick }: BannerLinkProps) {
  return (
    <div>
      <TextButton aria-disabled={isBusy} onClick={onClick}>
        {label} <Icon icon={faArrowUpRightFromSquare} />
      </TextButton>
    </div>
  );
}
