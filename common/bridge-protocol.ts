/** What the bridge script in a window and the main process tell each other, as JSON text. */

/** The function that the main process puts into each page; the bridge takes it away before the page's scripts run. */
export const POST_FUNCTION = 'postToMainProcess';
/** The function through which the main process hands a message to the bridge. */
export const DELIVER_FUNCTION = 'deliverToBridge';

export type PageMessage =
  | { kind: 'send'; channel: string; data?: unknown }
  | { kind: 'invoke'; channel: string; id: number; data?: unknown }
  | { kind: 'close' }
  | { kind: 'open'; url: string }
  | { kind: 'focus'; focused: boolean }
  | { kind: 'resized' }
  /** The page tried to change the title. */
  | { kind: 'title' };

export type MainMessage =
  | { kind: 'push'; channel: string; args: unknown[] }
  | { kind: 'reply'; id: number; value?: unknown }
  | { kind: 'failure'; id: number; error: string }
  | { kind: 'title'; title: string };
