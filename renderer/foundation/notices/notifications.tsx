import { Switch } from 'antd';
import dayjs from 'dayjs';
import { type UIEvent, useId, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { Notice } from '../../../common/notice';
import { Popup } from '../../kit/popup';
import { useKeptFocus } from '../use-kept-focus';
import { GroupNotifications } from './group-notifications';
import type { NoticesState } from './use-notices';

const ONLY_UNREAD = 'Notifications.onlyUnread';
/** So many more are drawn whenever the list is scrolled to its end: a thousand at once take half a second. */
const STEP = 30;

export interface NotificationsProps extends Required<NoticesState> {
  onClose(): void;
}

/** The notices of the main process, under their bell. */
export function Notifications({ notices, setRead, run, onClose }: NotificationsProps) {
  const { t } = useTranslation();
  const id = useId();
  const [onlyUnread, setOnlyUnread] = useState(() => localStorage.getItem(ONLY_UNREAD) === 'true');
  const [limit, setLimit] = useState(STEP);
  useKeptFocus();
  const drawMore = ({ currentTarget: list }: UIEvent<HTMLElement>) => {
    const isNearEnd = list.scrollHeight - list.scrollTop < 2 * list.clientHeight;
    if (isNearEnd && limit < notices.length) setLimit(limit + STEP);
  };
  const choose = (on: boolean) => {
    setOnlyUnread(on);
    localStorage.setItem(ONLY_UNREAD, String(on));
  };
  const hasUnread = notices.some(({ isRead }) => !isRead);
  const shown = onlyUnread ? notices.filter(({ isRead }) => !isRead) : notices;
  const groups = groupByDay(shown.slice(0, limit)).filter((group) => group.notices.length > 0);
  return (
    <Popup placement="bottomRight" className="notices" onClose={onClose}>
      <div className="notices-head">
        <h2>{t('notice.title')}</h2>
        <label htmlFor={id}>{t('notice.only-unread')}</label>
        <Switch id={id} size="small" checked={onlyUnread} onChange={choose} />
      </div>
      <div className="notices-list" onScroll={drawMore}>
        {groups.map((group, index) => (
          <GroupNotifications
            key={group.title}
            title={t(group.title)}
            notices={group.notices}
            onReadAll={index === 0 && hasUnread ? () => void setRead(true) : undefined}
            onToggle={(notice) => void setRead(!notice.isRead, notice)}
            onRun={(action) => void run(action)}
          />
        ))}
        {groups.length === 0 && <p className="notices-empty">{t('notice.read-all')}</p>}
      </div>
    </Popup>
  );
}

function groupByDay(notices: Notice[]) {
  const today = dayjs().startOf('day');
  const yesterday = today.subtract(1, 'day');
  const titleOf = ({ createdAt }: Notice) => {
    if (!today.isAfter(createdAt)) return 'notice.today';
    return yesterday.isAfter(createdAt) ? 'notice.older' : 'notice.yesterday';
  };
  return ['notice.today', 'notice.yesterday', 'notice.older'].map((title) => ({
    title,
    notices: notices.filter((notice) => titleOf(notice) === title),
  }));
}
