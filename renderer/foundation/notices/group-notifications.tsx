import dayjs from 'dayjs';
import relativeTime from 'dayjs/plugin/relativeTime';
import { useTranslation } from 'react-i18next';
import type { Action, Notice } from '../../../common/notice';
import { Tooltip } from '../../kit';

dayjs.extend(relativeTime);

export interface GroupNotificationsProps {
  title: string;
  notices: Notice[];
  onReadAll?(): void;
  onToggle(notice: Notice): void;
  onRun(action: Action): void;
}

/** The notices of one day. */
export function GroupNotifications({ title, notices, onReadAll, onToggle, onRun }: GroupNotificationsProps) {
  const { t, i18n } = useTranslation();
  return (
    <section>
      <div className="notices-day">
        <h3>{title}</h3>
        {onReadAll && (
          <button type="button" className="kit-text-button" onClick={onReadAll}>
            {t('notice.mark-all-read')}
          </button>
        )}
      </div>
      {notices.map((notice) => {
        const { actionTitle } = notice as Partial<Action>;
        const titleId = `notice-${notice.id}`;
        const dotTitle = t(notice.isRead ? 'notice.mark-unread' : 'notice.mark-read');
        return (
          <article key={notice.id} className={notice.isRead ? 'notice' : 'notice notice-unread'}>
            <Tooltip title={dotTitle} placement="left">
              <button
                type="button"
                className="kit-icon-button"
                aria-label={dotTitle}
                aria-describedby={titleId}
                onClick={() => onToggle(notice)}
              >
                <span className={notice.isRead ? 'notice-dot' : 'notice-dot notice-dot-unread'} />
              </button>
            </Tooltip>
            <div>
              <h4 id={titleId}>{notice.title}</h4>
              <p>{notice.message}</p>
              <div className="notice-foot">
                <time dateTime={new Date(notice.createdAt).toISOString()}>
                  {dayjs(notice.createdAt).locale(i18n.language).fromNow()}
                </time>
                {actionTitle && (
                  <button
                    type="button"
                    className="kit-text-button"
                    aria-describedby={titleId}
                    onClick={() => onRun(notice as Action)}
                  >
                    {actionTitle}
                  </button>
                )}
              </div>
            </div>
          </article>
        );
      })}
    </section>
  );
}
