import type { Caller } from './caller';

const MINUTE_MS = 60_000;

/** So many windows may a page open in vain within a minute. Nobody could type before it is closed otherwise. */
const MOST_IN_VAIN = 2;

interface VainWindow {
  host: string;
  atMs: number;
  /** Why it was in vain. */
  reason: string;
  counts: boolean;
}

/** The web pages that have to rest before they open another window. The user's own programs have no origin, and never do. */
export class PageRests {
  private windows: VainWindow[] = [];
  /** By host, until when. */
  private readonly rests = new Map<string, number>();

  isResting({ origin }: Caller): boolean {
    return origin !== undefined && performance.now() < (this.rests.get(hostOf(origin)) ?? 0);
  }

  /** So many within a minute are `free` for this reason. */
  countVain({ origin }: Caller, reason: string, free = 0): void {
    if (origin === undefined) return;
    const host = hostOf(origin);
    const atMs = performance.now();
    this.windows = this.windows.filter((each) => atMs - each.atMs < MINUTE_MS);
    const own = this.windows.filter((each) => each.host === host);
    const counts = own.filter((each) => each.reason === reason).length >= free;
    this.windows.push({ host, atMs, reason, counts });
    const inVain = own.filter((each) => each.counts).length + Number(counts);
    if (inVain >= MOST_IN_VAIN) this.rests.set(host, atMs + MINUTE_MS);
  }

  /** The user has used a window of this page: he wants them. */
  forget({ origin }: Caller): void {
    if (origin === undefined) return;
    const host = hostOf(origin);
    this.windows = this.windows.filter((each) => each.host !== host);
  }
}

/** A page can open frames from each port of its host. Some have no host. */
const hostOf = (origin: string) => (URL.canParse(origin) ? new URL(origin).hostname : '');
