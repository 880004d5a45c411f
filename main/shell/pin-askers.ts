import type { Caller } from '../core/caller';

const MINUTE_MS = 60_000;

/** So many PIN windows a page may open in vain within a minute. Then it rests, or nobody could type until it is closed. */
const MOST_IN_VAIN = 2;
/** People load a page anew while it asks. */
const FREE_RELOADS = 4;

interface VainWindow {
  host: string;
  endedMs: number;
  end: 'closed by the user' | 'page gone';
}

/** The web pages that open PIN windows. The user's own programs, which have no origin, always may. */
export class PinAskers {
  private vainWindows: VainWindow[] = [];
  /** By host, until when. */
  private readonly rests = new Map<string, number>();

  isResting({ origin }: Caller): boolean {
    return origin !== undefined && performance.now() < (this.rests.get(hostOf(origin)) ?? 0);
  }

  countVain({ origin }: Caller, end: VainWindow['end']): void {
    if (origin === undefined) return;
    const host = hostOf(origin);
    const nowMs = performance.now();
    this.vainWindows = this.vainWindows.filter(({ endedMs }) => nowMs - endedMs < MINUTE_MS);
    this.vainWindows.push({ host, endedMs: nowMs, end });

    const own = this.vainWindows.filter((each) => each.host === host);
    const reloads = own.filter((each) => each.end === 'page gone').length;
    const inVain = own.length - Math.min(reloads, FREE_RELOADS);
    if (inVain >= MOST_IN_VAIN) this.rests.set(host, nowMs + MINUTE_MS);
  }
}

/** A page can open frames from each port of its host. Some have no host. */
const hostOf = (origin: string) => (URL.canParse(origin) ? new URL(origin).hostname : '');
