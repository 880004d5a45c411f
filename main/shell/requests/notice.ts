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

/** Reads the notices, and marks them as read. */
export class IPCHandleNotice extends IPCCmd {
  async execute(): Promise<IPCReply> {
    const { parameter } = this.ipcMsg;
    const marks = parameter?.notices ?? undefined;
    if (parameter?.type !== 'Notice' || !(marks === undefined || areMarks(marks))) return this.failed();
    const { event } = parameter;
    if (event === 'Updated') throw new Error(t('error.ipc.event-type-restricted', { event }));
    const run = this.pick(EVENTS);
    return run ? this.done(await run(marks, parameter)) : this.failed();
  }
}

function areMarks(notices: unknown): notices is Mark[] {
  return (
    Array.isArray(notices) && notices.every((notice) => isRecord(notice) && typeof notice.id === 'string')
  );
}

/** Without marks, all notices. */
async function get(marks: Mark[] | undefined): Promise<Notice[]> {
  const store = NotifyManager.getInstance();
  const stored = marks ? await Promise.all(marks.map(({ id }) => store.get(id))) : await store.getAll();
  return stored.filter((notice) => notice !== null).map(store.translate);
}

async function setRead(marks: Mark[] | undefined): Promise<void> {
  const store = NotifyManager.getInstance();
  const unread = async () => (await store.getAll()).filter(({ isRead }) => !isRead).map(({ id }) => ({ id }));
  const wanted: Mark[] = marks ?? (await unread());
  await store.setRead(wanted.map(({ id, isRead }) => ({ id, isRead: isRead !== false })));
}
