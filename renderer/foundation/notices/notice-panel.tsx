import { Popup } from '../../kit/popup';
import { Notifications } from './notifications';
import type { NoticesState } from './use-notices';

export interface NoticePanelProps extends Required<NoticesState> {
  onClose(): void;
}

/** The notifications under their bell. */
export function NoticePanel({ onClose, ...state }: NoticePanelProps) {
  return (
    <Popup placement="bottomRight" className="notices" onClose={onClose}>
      <Notifications {...state} />
    </Popup>
  );
}
