import { useEffect, useEffectEvent } from 'react';
import type { Bridge, Pushes, ReceiveCallback, ReceiveChannel } from '../../common/channels';

declare global {
  interface Window {
    /** Put there before the page's own scripts run. */
    readonly ipc: Bridge;
  }
}

/** All that this window can reach of the main process. */
export const bridge: Bridge = window.ipc;

/** Hands what comes on the channel to the handler for as long as the component is drawn. */
export function useReceive<Channel extends ReceiveChannel>(
  channel: Channel,
  handler: (...args: Pushes[Channel]) => void,
): void {
  const handle = useEffectEvent(handler);
  useEffect(() => receive(channel, (...args) => handle(...args)), [channel]);
}

/** Listens on a channel and gives back the operation that ends it. */
export function receive<Channel extends ReceiveChannel>(
  channel: Channel,
  callback: (...args: Pushes[Channel]) => void,
): () => void {
  const listener = callback as ReceiveCallback;
  bridge.recv(channel, listener);
  return () => bridge.remove(channel, listener);
}
