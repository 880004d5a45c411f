/*
 * Carries JSON messages between a page and the main process. Outgoing messages pass through
 * `post`, which splits their text for a function taken from the global scope; incoming parts are
 * joined and handed to `deliver`, which runs callbacks, settles pending promises or sets the
 * title. The page's `close`, `open` and links to new windows become messages too.
 */
import {
  DELIVER_FUNCTION,
  joinTexts,
  type MainMessage,
  type PageMessage,
  POST_FUNCTION,
  splitText,
} from '../common/bridge-protocol';
import {
  type Bridge,
  INVOKE_CHANNELS,
  RECEIVE_CHANNELS,
  type ReceiveCallback,
  SEND_CHANNELS,
} from '../common/channels';

/** Runs in every window before the page's own scripts and leaves them the object `ipc`, nothing else. */

const scope = globalThis as unknown as Record<string, unknown>;
const postPart = scope[POST_FUNCTION] as (part: string) => void;
// Must follow the capture above: from here on, `postPart` is the only way this script keeps to
// reach that function.
delete scope[POST_FUNCTION];
function post(message: PageMessage): void {
  for (const part of splitText(JSON.stringify(message))) postPart(part);
}

/**
 * Lists are replaced, never changed in place, so a callback that adds or removes one during a push
 * does not disturb the loop in `deliver`.
 */
const callbacks = new Map<string, ReceiveCallback[]>();
const invocations = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
// Each page starts behind the ids of the page before, whose answers can still arrive.
let lastId = Date.now();
let title: string | undefined;

const admits = (channels: readonly string[], channel: string) => channels.includes(channel);

const ipc: Bridge = {
  send(channel, data) {
    if (admits(SEND_CHANNELS, channel)) post({ kind: 'send', channel, data });
  },
  invoke(channel, data) {
    if (!admits(INVOKE_CHANNELS, channel)) return Promise.reject(new Error('Invalid Channel'));
    return new Promise((resolve, reject) => {
      const id = ++lastId;
      // Stored before posting, so that an answer always finds its entry.
      invocations.set(id, { resolve, reject });
      post({ kind: 'invoke', channel, id, data });
    });
  },
  recv(channel, callback) {
    if (admits(RECEIVE_CHANNELS, channel))
      callbacks.set(channel, [...(callbacks.get(channel) ?? []), callback]);
  },
  remove(channel, callback) {
    const left = [...(callbacks.get(channel) ?? [])];
    // Takes out one occurrence: a callback registered twice stays once.
    const index = left.indexOf(callback);
    if (index >= 0) left.splice(index, 1);
    callbacks.set(channel, left);
  },
  removeAll(channel) {
    callbacks.delete(channel);
  },
  netstat(status) {
    post({ kind: 'send', channel: 'netstat', data: status });
  },
};

function deliver(message: MainMessage): void {
  switch (message.kind) {
    case 'push':
      for (const callback of callbacks.get(message.channel) ?? []) {
        try {
          callback(...message.args);
        } catch (error) {
          // Reports the error as uncaught and lets the remaining callbacks run.
          reportError(error);
        }
      }
      break;
    case 'reply':
      // An unknown id, such as one from the page before, is ignored.
      invocations.get(message.id)?.resolve(message.value);
      invocations.delete(message.id);
      break;
    case 'failure':
      invocations.get(message.id)?.reject(new Error(message.error));
      invocations.delete(message.id);
      break;
    case 'title':
      title = message.title;
      keepTitle();
  }
}

/** The title belongs to the program. */
function keepTitle(): boolean {
  // Without the comparison, the assignment below would wake the title observer again and again.
  if (title === undefined || document.title === title) return false;
  document.title = title;
  return true;
}

function openOutside(event: MouseEvent): void {
  const link = (event.target as Element).closest<HTMLAnchorElement>('a[href][target=_blank]:not([download])');
  // The listener sits on the window in the bubbling phase, so a page handler that has already
  // cancelled the click keeps its say.
  if (!link || event.defaultPrevented) return;
  event.preventDefault();
  post({ kind: 'open', url: link.href });
}

function dropEvent(event: Event): void {
  event.preventDefault();
  event.stopImmediatePropagation();
}

Object.defineProperty(globalThis, 'ipc', { value: Object.freeze(ipc), enumerable: true });
Object.defineProperty(globalThis, DELIVER_FUNCTION, {
  value: joinTexts((text) => deliver(JSON.parse(text))),
});

// The browser ignores `close` in a window that a script did not open, and opens others with tabs.
window.close = () => post({ kind: 'close' });
window.open = (url) => {
  if (url) post({ kind: 'open', url: new URL(url, location.href).href });
  return null;
};
window.addEventListener('click', openOutside);
// The middle button would open links in windows of the browser. Its switch against that shows a warning.
window.addEventListener('auxclick', dropEvent, true);
window.addEventListener('focus', () => post({ kind: 'focus', focused: true }));
window.addEventListener('blur', () => post({ kind: 'focus', focused: false }));
window.addEventListener('resize', () => post({ kind: 'resized' }));
document.addEventListener('DOMContentLoaded', () => {
  // A window focused before this point may send no further `focus` event.
  if (document.hasFocus()) post({ kind: 'focus', focused: true });
  // Waits for the parsed document, because `document.head` may not exist when the script starts.
  new MutationObserver(() => {
    if (keepTitle()) post({ kind: 'title' });
  }).observe(document.head, { childList: true, characterData: true, subtree: true });
});
