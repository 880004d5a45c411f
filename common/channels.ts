import type { SignInResult } from './window-message';

/** The channels that the bridge admits between a window and the main process. */

export const SEND_CHANNELS = ['main', 'pin', 'question'] as const;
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

/** What the main process pushes on each channel. */
export interface Pushes {
  /** JSON text of a `WindowMessage`. */
  render: [message: string];
  /** JSON text of the failed login, and the token's flags after it. */
  recvpin: [failure: string, tokenFlags: number];
  'recv-sso': [result: SignInResult];
  /** JSON text of an `OverlayMessage`. */
  recvoverlay: [message: string];
  notify: [];
  'run-scripts': [];
}

/** Whether the whole dashboard is busy. */
export interface OverlayMessage {
  parameter: { overlay: boolean };
}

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
