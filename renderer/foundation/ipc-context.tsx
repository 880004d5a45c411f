import {
  createContext,
  type ReactNode,
  useContext,
  useEffect,
  useEffectEvent,
  useMemo,
  useState,
} from 'react';
import type { IPCMessage, WindowMessage } from '../../common/ipc-message';
import type { RequestData, WindowRequests } from '../../common/window-request';
import { bridge, receive, useReceive } from './bridge';
import type { TokenDto } from './records/token-dto';

export interface IPCReply<T = unknown> {
  success: boolean;
  data?: T;
  /** The failure in words. */
  error?: string;
}

/** Makes a request of the main process. It rejects when this window may not make it. */
export type IPCInvoke = <Parameter>(
  message: IPCMessage<keyof WindowRequests, Parameter>,
) => Promise<IPCReply<RequestData<Parameter>>>;

/** What all requests about one token begin with. */
export const aboutToken = (tokenId: string) =>
  ({ type: 'TokenCommand', tokenLabel: tokenId, tokenId }) as const;

/** Its requests are refused once another card lies where this one was. */
export const invokeFor =
  (ipcInvoke: IPCInvoke, { id: tokenId, tokenInfo: { serialNumber } }: TokenDto): IPCInvoke =>
  (message) =>
    ipcInvoke({ ...message, card: { tokenId, serialNumber } });

export interface IPCContextValue {
  ipcInvoke: IPCInvoke;
  /** The message that has just come from the main process, until every component has seen it. */
  ipcMsg?: WindowMessage;
}

const invoke: IPCInvoke = async (message) => {
  // The reply repeats the request, which nobody here needs.
  const { orgMsg, ...reply } = (await bridge.invoke('main', message)) as IPCReply<
    RequestData<typeof message.parameter>
  > & { orgMsg: unknown };
  return reply;
};

/** Replies to requests that the window will make, by the requests' parameters. */
const repliesAhead = new Map<string, Promise<IPCReply>>();

/** Makes a request before the window is there to make it. The first one who makes the same gets the reply. */
export const invokeAhead: IPCInvoke = (message) => {
  const name = JSON.stringify(message.parameter);
  const reply = invoke(message);
  repliesAhead.set(name, reply);
  // News can make it stale before any component listens.
  const endListening = receive('render', () => {
    repliesAhead.delete(name);
    endListening();
  });
  return reply;
};

const ipcInvoke: IPCInvoke = (message) => {
  // Some hold a whole file.
  if (repliesAhead.size === 0) return invoke(message);
  const name = JSON.stringify(message.parameter);
  const reply = repliesAhead.get(name) as ReturnType<typeof invoke<typeof message.parameter>> | undefined;
  repliesAhead.delete(name);
  return reply ?? invoke(message);
};

export const IPCContext = createContext<IPCContextValue>({ ipcInvoke });

/** Hands the messages of the main process on, one after the other, also when several come at once. */
export function IPCProvider({ children }: { children: ReactNode }) {
  const [queue, setQueue] = useState<WindowMessage[]>([]);
  const [ipcMsg] = queue;

  useReceive('render', (text) => {
    const message: WindowMessage = JSON.parse(text);
    if (message.type === 'ipc') setQueue((waiting) => [...waiting, message]);
  });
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
