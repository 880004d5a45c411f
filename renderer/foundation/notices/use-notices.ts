import { useContext, useEffect, useEffectEvent, useRef, useState } from 'react';
import { IPCMessage } from '../../../common/ipc-message';
import type { Action, Notice } from '../../../common/notice';
import { IPCException } from '../client/ipc-exception';
import { IPCContext, useIPCMessage } from '../ipc-context';
import { Misc } from '../misc';
import { useScreenTools } from '../use-screen-tools';

/** These show themselves what they do. */
const SILENT_ACTIONS = ['RerunPostScriptAction', 'RunScriptsAction', 'DLInstructionAction'];

export interface NoticesState {
  /** Newest first; absent while the main process hasn't given any. */
  notices?: Notice[];
  /** What the panel waits for, in words. */
  waitingFor: string;
  /** Without a notice, of all. */
  setRead(isRead: boolean, notice?: Notice): Promise<void>;
  run(action: Action): Promise<void>;
}

/** The notices of the main process, kept current. */
export function useNotices(): NoticesState {
  const { ipcInvoke } = useContext(IPCContext);
  const { client, t, pushToast } = useScreenTools();
  const [notices, setNotices] = useState<Notice[]>();
  const [waitingFor, setWaitingFor] = useState('');
  const latest = useRef(notices);

  const fail = (key: string, error: unknown, values?: object) => {
    const text = error instanceof IPCException ? error.what : Misc.getErrMsg(error);
    pushToast({ type: 'Error', message: t(key, { ...values, error: text }) });
  };
  const show = (received: Notice[]) => {
    try {
      latest.current = [...received].sort((a, b) => b.createdAt - a.createdAt);
      setNotices(latest.current);
    } catch (error) {
      fail('notice.error.load-failed', error);
    }
  };
  const assertPresent = ({ id }: Notice) => {
    if (!latest.current?.some((notice) => notice.id === id))
      throw new Error(t('notice.error.not-found', { id }));
  };

  const load = async () => {
    // Without notices the panel is of no use, but everything else is: no toast.
    const { success, data } = await ipcInvoke(
      IPCMessage.create('Dashboard', { type: 'Notice', event: 'Get' }),
    ).catch(() => ({ success: false, data: undefined }));
    if (success && data) show(data);
  };
  const loadFirst = useEffectEvent(load);
  useEffect(() => {
    void loadFirst();
  }, []);

  useIPCMessage(({ from, parameter }) => {
    if (from === 'NotifyManager') show(parameter.notices);
    // The main process translates them.
    if (from === 'Menu') void load();
  });

  return {
    notices,
    waitingFor,
    async setRead(isRead, notice) {
      try {
        if (notice) assertPresent(notice);
        const { success, error } = await ipcInvoke(
          IPCMessage.create('Dashboard', {
            type: 'Notice',
            event: 'SetRead',
            notices: notice && [{ id: notice.id, isRead }],
          }),
        );
        if (!success) throw new Error(error);
        await load();
      } catch (error) {
        fail('notice.error.update-failed', error);
      }
    },
    async run(action) {
      const { id, actionName, actionParm, actionTitle } = action;
      setWaitingFor(t('notice.action-running', { actionTitle }));
      try {
        assertPresent(action);
        await client.action(id);
        const message =
          actionName === 'RetryJobAction'
            ? t('notice.action-retryJob', { jobName: actionParm.jobName })
            : t('notice.action-success', { actionTitle });
        if (!SILENT_ACTIONS.includes(actionName)) pushToast({ type: 'Success', message });
      } catch (error) {
        fail('notice.error.action-failed', error, { actionTitle });
      }
      setWaitingFor(t('notice.loading'));
      await load();
      setWaitingFor('');
    },
  };
}
