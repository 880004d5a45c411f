import {
  createContext,
  type ReactNode,
  useContext,
  useEffect,
  useEffectEvent,
  useMemo,
  useState,
} from 'react';
import type { IPCMessage } from '../../common/ipc-message';
import type { WindowMessage } from '../../common/window-message';
import { bridge, receive } from './bridge';

export interface IPCReply<T = unknown> {
  success: boolean;
  data?: T;
  /** The failure in words. */
  error?: string;
}

/** Makes a request of the main process. It rejects when this window may not make it. */
export type IPCInvoke = <T>(message: IPCMessage) => Promise<IPCReply<T>>;

export interface IPCContextValue {
  ipcInvoke: IPCInvoke;
  /** The message that has just come from the main process, until every component has seen it. */
  ipcMsg?: WindowMessage;
}

async function ipcInvoke<T>(message: IPCMessage): Promise<IPCReply<T>> {
  // The reply repeats the request, which nobody here needs.
  const { orgMsg, ...reply } = (await bridge.invoke('main', message)) as IPCReply<T> & { orgMsg: unknown };
  return reply;
}

export const IPCContext = createContext<IPCContextValue>({ ipcInvoke });

/** Hands the messages of the main process on, one after the other, also when several come at once. */
export function IPCProvider({ children }: { children: ReactNode }) {
  const [queue, setQueue] = useState<WindowMessage[]>([]);
  const [ipcMsg] = queue;

  useEffect(
    () =>
      receive('render', (text) => {
        const message = JSON.parse(String(text)) as WindowMessage;
        if (message.type === 'ipc') setQueue((waiting) => [...waiting, message]);
      }),
    [],
  );
  // The effects of the components inside run before this one, so they have all seen the message.
  useEffect(() => {
    if (ipcMsg) setQueue(([, ...rest]) => rest);
  }, [ipcMsg]);

  const value = useMemo(() => ({ ipcInvoke, ipcMsg }), [ipcMsg]);
  return <IPCContext value={value}>{children}</IPCContext>;
}

/** Calls `onMessage` once for each message of the main process while the component is shown. */
export function useIPCMessage(onMessage: (message: WindowMessage) => void): void {
  const { ipcMsg } = useContext(IPCContext);
  const handle = useEffectEvent(onMessage);
  useEffect(() => {
    if (ipcMsg) handle(ipcMsg);
  }, [ipcMsg]);
}
