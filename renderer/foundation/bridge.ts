import type { Bridge, ReceiveCallback, ReceiveChannel } from '../../common/channels';

declare global {
  interface Window {
    /** Put there before the page's own scripts run. */
    readonly ipc: Bridge;
  }
}

/** All that this window can reach of the main process. */
export const bridge: Bridge = window.ipc;

/** Listens on a channel and gives back the operation that ends it. */
export function receive(channel: ReceiveChannel, callback: ReceiveCallback): () => void {
  bridge.recv(channel, callback);
  return () => bridge.remove(channel, callback);
}
