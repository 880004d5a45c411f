import { Notice } from '../../../common/notice';
import { t } from '../../locales';
import type { StoredNotice } from './notice-cache';

/** A copy with its texts in the user's present language. A text without a key stays as it is. */
export function translateNotice(notice: StoredNotice): StoredNotice {
  const shown: StoredNotice = Notice.fromJSON(notice);
  if (shown.titleId) shown.title = t(shown.titleId, shown.titleParm);
  if (shown.messageId) shown.message = t(shown.messageId, shown.messageParm);
  if (shown.actionTitleId) shown.actionTitle = t(shown.actionTitleId, shown.actionTitleParm);
  return shown;
}
