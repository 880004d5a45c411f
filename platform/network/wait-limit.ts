/** Who sends less has no slow line: he only keeps all others waiting. */
const MIN_BYTES_PER_SEC = 1000;

/** Gives a request up when too little of its answer comes within the time, however long it takes as a whole. */
export class WaitLimit {
  private readonly control = new AbortController();
  private readonly timer: NodeJS.Timeout | undefined;
  private receivedBytes = 0;

  /** @param seconds 0 or less sets no limit */
  constructor(seconds: number) {
    if (seconds <= 0) return;
    this.timer = setInterval(() => {
      const isComing = this.receivedBytes >= MIN_BYTES_PER_SEC * seconds;
      this.receivedBytes = 0;
      if (!isComing) this.control.abort();
    }, seconds * 1000);
  }

  get signal(): AbortSignal {
    return this.control.signal;
  }

  /** The answer has begun: its first part has the whole time too. */
  renew(): void {
    this.timer?.refresh();
  }

  add(bytes: number): void {
    this.receivedBytes += bytes;
  }

  end(): void {
    clearInterval(this.timer);
  }
}
