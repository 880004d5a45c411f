import type { Caller } from './caller';

const MINUTE_MS = 60_000;

/** Each takes the keyboard: nobody could type, nor close the page, if they came without end. */
const MOST_WINDOWS = 5;

/** Those that web pages have opened lately, for PINs and for certificates. */
let windows: { domain: string; atMs: number }[] = [];

/** Counts the window that is about to open. False when a web page has to rest first; the user's own programs never do. */
export function mayOpenWindow({ origin }: Caller): boolean {
  if (origin === undefined) return true;
  const domain = domainOf(origin);
  const atMs = performance.now();
  windows = windows.filter((each) => atMs - each.atMs < MINUTE_MS);
  if (windows.filter((each) => each.domain === domain).length >= MOST_WINDOWS) return false;
  windows.push({ domain, atMs });
  return true;
}

/** The page has had another window lately, and the user didn't log in for it. */
export function asksAgain({ origin }: Caller): boolean {
  return origin !== undefined && windows.filter(({ domain }) => domain === domainOf(origin)).length > 1;
}

/** The user has logged in for this page: he wants its windows. */
export function forgetWindows({ origin }: Caller): void {
  if (origin !== undefined) windows = windows.filter(({ domain }) => domain !== domainOf(origin));
}

/** A page can call from as many hosts of its domain as it likes. */
export const domainOf = (origin: string) =>
  URL.canParse(origin) ? new URL(origin).hostname.split('.').slice(-2).join('.') : '';
