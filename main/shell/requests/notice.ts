import { isRecord } from '../../../common/is-record';
import { NotifyManager } from '../../automation/notices/notify-manager';
import { t } from '../../locales';
import { IPCCmd, type IPCReply } from './request';

interface Mark {
  id: string;
  isRead?: unknown;
}

/** Reads the notices, and marks them as read. */
export class IPCHandleNotice extends IPCCmd {
  async execute(): Promise<IPCReply> {
    const { type, event, notices } = this.ipcMsg.parameter ?? {};
    if (type !== 'Notice' || !areMarks(notices ?? [])) return this.failed();
    const marks = notices as Mark[] | undefined;
    switch (event) {
      case 'Get':
        return this.done(await get(marks));
      case 'SetRead':
        await setRead(marks);
        return this.done();
      case 'Updated':
        throw new Error(t('error.ipc.event-type-restricted', { event }));
      default:
        return this.failed();
    }
  }
}

function areMarks(notices: unknown): notices is Mark[] {
  return (
    Array.isArray(notices) && notices.every((notice) => isRecord(notice) && typeof notice.id === 'string')
  );
}

/** Without marks, all notices. */
async function get(marks: Mark[] | undefined) {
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
