import { faBell } from '@fortawesome/free-solid-svg-icons';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { later } from '../../kit/later';
import { HeaderButton } from '../frame/header-button';
import type { NotificationsProps } from './notifications';
import { useNotices } from './use-notices';
import './notices.css';

const Notifications = later<NotificationsProps>(async () => (await import('../on-demand')).Notifications);

/** Opens the notifications; a dot tells that one is unread. */
export function NoticeBell() {
  const { t } = useTranslation();
  const state = useNotices();
  const [isOpen, setOpen] = useState(false);
  const { notices } = state;
  const run: typeof state.run = (action) => {
    // It would cover the dialog that the action opens.
    setOpen(false);
    return state.run(action);
  };
  if (!notices) return null;
  return (
    <span className="kit-anchored">
      <HeaderButton
        title={t('notice.title')}
        icon={faBell}
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
      >
        {notices.some(({ isRead }) => !isRead) && <span className="notice-dot notice-dot-unread" />}
      </HeaderButton>
      {isOpen && <Notifications {...state} notices={notices} run={run} onClose={() => setOpen(false)} />}
    </span>
  );
}
