/*
 * Gives a window the stored notices and takes its word on which are read. The marks are checked
 * before an event is picked, and both events then get the same marks.
 */
import { isRecord } from '../../../common/is-record';
import type { Notice } from '../../../common/notice';
import { NotifyManager } from '../../automation/notices/notify-manager';
import { t } from '../../locales';
import { type Events, IPCCmd, type IPCReply } from './request';

interface Mark {
  id: string;
  isRead?: unknown;
}

const EVENTS: Events<'Notice', [marks: Mark[] | undefined]> = { Get: get, SetRead: setRead };

/** Reads the notices, and marks them as read: those that the window lists, or all. */
export class IPCHandleNotice extends IPCCmd {
  async execute(): Promise<IPCReply> {
    const { type, event, notices } = this.ipcMsg.parameter ?? {};
    if (type !== 'Notice' || !areMarks(notices)) return this.failed();
    // Thrown, not returned: for this event the request itself rejects, while an unknown one gets a
    // failed reply.
    if (event === 'Updated') throw new Error(t('error.ipc.event-type-restricted', { event }));
    const run = this.pick(EVENTS);
    return run ? this.done(await run(notices, {})) : this.failed();
  }
}

function areMarks(notices: unknown): notices is Mark[] | undefined {
  const isMark = (notice: unknown) => isRecord(notice) && typeof notice.id === 'string';
  // An empty list passes and means no notice at all, unlike undefined, which means all.
  return notices === undefined || (Array.isArray(notices) && notices.every(isMark));
}

async function get(marks: Mark[] | undefined): Promise<Notice[]> {
  const store = NotifyManager.getInstance();
  const stored = marks ? await Promise.all(marks.map(({ id }) => store.get(id))) : await store.getAll();
  // A null from the store drops out, so the reply can be shorter than the list of marks.
  return stored.filter((notice) => notice !== null).map(store.translate);
}

async function setRead(marks: Mark[] | undefined): Promise<void> {
  const store = NotifyManager.getInstance();
  const meant: Mark[] = marks ?? (await store.getAll());
  // Without marks everything becomes read. With marks only a plain false keeps a notice unread: {
  // id: 'a' } gives true, { id: 'a', isRead: false } gives false.
  store.setRead(meant.map(({ id, isRead }) => ({ id, isRead: !marks || isRead !== false })));
}
