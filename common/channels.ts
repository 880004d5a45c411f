/** The channels that the bridge admits between a window and the main process. */

export const SEND_CHANNELS = ['main', 'pin'] as const;
export const INVOKE_CHANNELS = ['main', 'sign-in', 'cert-profile', 'cert-enroll', 'postscripts'] as const;
export const RECEIVE_CHANNELS = [
  'render',
  'recvpin',
  'recv-sso',
  'recvoverlay',
  'notify',
  'run-scripts',
] as const;

export type SendChannel = (typeof SEND_CHANNELS)[number];
export type InvokeChannel = (typeof INVOKE_CHANNELS)[number];
export type ReceiveChannel = (typeof RECEIVE_CHANNELS)[number];

export type ReceiveCallback = (...args: unknown[]) => void;

/** The object `ipc`: all that a page can reach of the main process. */
export interface Bridge {
  /** One way; a channel outside `SEND_CHANNELS` is dropped silently. */
  send(channel: SendChannel, data: unknown): void;
  /** Fails with "Invalid Channel" outside `INVOKE_CHANNELS`. */
  invoke(channel: InvokeChannel, data: unknown): Promise<unknown>;
  recv(channel: ReceiveChannel, callback: ReceiveCallback): void;
  remove(channel: ReceiveChannel, callback: ReceiveCallback): void;
  removeAll(channel: ReceiveChannel): void;
  netstat(status: 'online' | 'offline'): void;
}
