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

/** The browser takes a text of many megabytes about ten times as fast in parts of this length. */
const PART_LENGTH = 100_000;
const MORE = '+';
const LAST = '.';

/** Each part begins with the mark that tells whether it is the last one. */
export function splitText(text: string): string[] {
  const parts: string[] = [];
  let start = 0;
  while (text.length - start > PART_LENGTH) {
    let end = start + PART_LENGTH;
    // On their own, the halves of a surrogate pair would be lost on the way.
    if (/[\uD800-\uDBFF]/.test(text.charAt(end - 1))) end--;
    parts.push(MORE + text.slice(start, end));
    start = end;
  }
  return [...parts, LAST + text.slice(start)];
}

/** Puts the parts that arrive in order together again and hands each whole text on. */
export function joinTexts(onText: (text: string) => void): (part: string) => void {
  let parts: string[] = [];
  return (part) => {
    parts.push(part.slice(1));
    if (part.startsWith(MORE)) return;
    const text = parts.join('');
    parts = [];
    onText(text);
  };
}
