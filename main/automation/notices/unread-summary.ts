import { NoticeType } from '../../../common/enums';
import { Notice } from '../../../common/notice';
import type { TextKey } from '../../../common/text-key';
import { t } from '../../locales';

/** In the order in which they are counted up. */
const WORDS: readonly [type: NoticeType, word: TextKey][] = [
  [NoticeType.Notification, 'notification-type.msg-notification'],
  [NoticeType.ActionRequired, 'notification-type.action-notification'],
  [NoticeType.Error, 'notification-type.error-notification'],
];

/** Says how many notices of each type wait to be read. Absent when none does. */
export function summarizeUnread(notices: readonly Notice[]): Notice | undefined {
  const unread = notices.filter(({ isRead }) => !isRead);
  const unknown = unread.find(({ type }) => !WORDS.some(([known]) => known === type));
  if (unknown) throw new Error(`sendUnreadOsNotice():Unknown notification ${JSON.stringify(unknown)}`);
  if (unread.length === 0) return undefined;
  const summary = Notice.create({ os: true });
  summary.title = 'Halvern Keyward';
  summary.message = t('notice.msg.unread-msg', { totalCount: unread.length });
  for (const [type, word] of WORDS) {
    const count = unread.filter((notice) => notice.type === type).length;
    if (count > 0) summary.message += ` ${count} ${t(word)}`;
  }
  return summary;
}
