import { Logger } from '../core/logger';
import { connectNotices } from '../core/notices';

const log = Logger.getLogger('NotifyManager');

/** There is no store yet: the log alone tells what was posted, and there is nothing to withdraw. */
export function connectNoticeStore(): void {
  connectNotices({
    post: ({ type, titleId, messageId }) => log.warn(`post():Nobody sees ${type} ${titleId} ${messageId}`),
    removeUnique() {},
  });
}
