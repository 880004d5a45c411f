import { useContext, useRef, useState } from 'react';
import { IPCMessage } from '../../../common/ipc-message';
import type { Action, Notice } from '../../../common/notice';
import type { WindowMessages } from '../../../common/window-message';
import { IPCException } from '../client/ipc-exception';
import { IPCContext, useIPCMessage } from '../ipc-context';
import { Misc } from '../misc';
import type { ToastType } from '../toast-context';
import { useScreenTools, useStart } from '../use-screen-tools';

/** These show themselves what they do. */
const SILENT_ACTIONS = ['RerunPostScriptAction', 'RunScriptsAction', 'DLInstructionAction'];

export interface NoticesState {
  /** Newest first; absent while the main process hasn't given any. */
  notices?: Notice[];
  /** Without a notice, of all. */
  setRead(isRead: boolean, notice?: Notice): Promise<void>;
  run(action: Action): Promise<void>;
}

/** The notices of the main process, kept current. */
export function useNotices(): NoticesState {
  const { ipcInvoke } = useContext(IPCContext);
  const { client, t, pushToast } = useScreenTools();
  const [notices, setNotices] = useState<Notice[]>();
  /** Ids of those whose actions have begun here. */
  const running = useRef(new Set<string>());

  const fail = (key: string, error: unknown, values?: object) => {
    const text = error instanceof IPCException ? error.what : Misc.getErrMsg(error);
    pushToast({ type: 'Error', message: t(key, { ...values, error: text }) });
  };

  const load = async () => {
    // Without notices the panel is of no use, but everything else is: no toast.
    const { success, data } = await ipcInvoke(
      IPCMessage.create('Dashboard', { type: 'Notice', event: 'Get' }),
    ).catch(() => ({ success: false, data: undefined }));
    if (success && data) setNotices(data.toSorted(newestFirst));
  };
  useStart(load);

  useIPCMessage(({ from, parameter }) => {
    if (from === 'NotifyManager') setNotices((known = []) => update(known, parameter));
    // The main process translates them.
    if (from === 'Menu') void load();
  });

  return {
    notices,
    async setRead(isRead, notice) {
      try {
        const { success, error } = await ipcInvoke(
          IPCMessage.create('Dashboard', {
            type: 'Notice',
            event: 'SetRead',
            notices: notice && [{ id: notice.id, isRead }],
          }),
        );
        if (!success) throw new Error(error);
        const isMeant = ({ id }: Notice) => !notice || id === notice.id;
        setNotices((known) => known?.map((each) => (isMeant(each) ? { ...each, isRead } : each)));
      } catch (error) {
        fail('notice.error.update-failed', error);
      }
    },
    async run({ id, actionName, actionParm, actionTitle }) {
      const tell = (type: ToastType, message: string, isPassing = false) => {
        if (!SILENT_ACTIONS.includes(actionName)) pushToast({ type, message, isPassing });
      };
      tell('Info', t('notice.action-running', { actionTitle }), true);
      if (running.current.has(id)) {
        // It only brings the user back to where he is at work: how that ends is told once.
        await client.action(id).catch(() => undefined);
        return;
      }
      running.current.add(id);
      try {
        const { isWaiting } = await client.action(id);
        if (isWaiting) return tell('Info', t('enroll.waits-for-approval'));
        const isRetry = actionName === 'RetryJobAction';
        const { jobName } = actionParm;
        tell(
          'Success',
          isRetry ? t('notice.action-retryJob', { jobName }) : t('notice.action-success', { actionTitle }),
        );
      } catch (error) {
        fail('notice.error.action-failed', error, { actionTitle });
      } finally {
        running.current.delete(id);
      }
    },
  };
}

const newestFirst = (a: Notice, b: Notice) => b.createdAt - a.createdAt;

function update(known: Notice[], { notices, removed }: WindowMessages['NotifyManager']): Notice[] {
  const outdated = new Set([...removed, ...notices.map(({ id }) => id)]);
  return [...known.filter(({ id }) => !outdated.has(id)), ...notices].sort(newestFirst);
}
