import { setTimeout as delay } from 'node:timers/promises';
import type { NativeWindow, Surface } from './surface';
import type { DesktopLog } from './types';

/** A window that waits for the user's answer. */
export interface Asker {
  readonly kind: 'dialog' | 'box';
  /** Nothing once it has closed. */
  readonly native: NativeWindow | undefined;
  /** To the front, with the keyboard. */
  raise(): Promise<unknown>;
}

/** A browser's frame takes the title over from the page a moment later, on a busy machine after seconds. */
const TITLE_DELAYS_MS = [0, 100, 200, 400, 800, 1600];
/** Until then a window is deaf, and who sees it types already. */
const LONGEST_WAIT_MS = 1000;

/**
 * The dialogs and message boxes that the user sees. Dialogs lie above all other programs where the system can do that.
 * Boxes do only beside a dialog, which would hide them.
 */
export class Askers {
  /** The one used last is the last. */
  private readonly open = new Set<Asker>();
  private readonly above = new Set<Asker>();
  /** Strictly one after the other: the later one lies on top. */
  private moves: Promise<unknown> = Promise.resolve();

  constructor(
    private readonly surface: Pick<Surface, 'keepAbove'>,
    private readonly log: DesktopLog,
  ) {}

  get latest(): Asker | undefined {
    return [...this.open].at(-1);
  }

  /** Resolves once no other one hides it, or soon: nobody should type into what he doesn't see. */
  async add(asker: Asker): Promise<void> {
    const isHidden = this.above.size > 0;
    this.open.add(asker);
    this.arrange();
    if (isHidden) await Promise.race([this.moves, delay(LONGEST_WAIT_MS)]);
  }

  remove(asker: Asker): void {
    this.above.delete(asker);
    if (this.open.delete(asker)) this.arrange();
  }

  /** The user has gone there. */
  use(asker: Asker): void {
    if (this.open.delete(asker)) this.open.add(asker);
  }

  private arrange(): void {
    const all = [...this.open];
    const hasDialog = all.some(({ kind }) => kind === 'dialog');
    for (const asker of all) {
      if (this.above.has(asker) === hasDialog) continue;
      if (hasDialog) this.above.add(asker);
      else this.above.delete(asker);
      this.moves = this.moves.then(() => this.move(asker, hasDialog));
    }
  }

  private async move(asker: Asker, isAbove: boolean): Promise<void> {
    try {
      for (const delayMs of TITLE_DELAYS_MS) {
        await delay(delayMs);
        // Where the system has no way, there is nothing to wait for.
        if (!asker.native || ((await this.surface.keepAbove?.(asker.native, isAbove)) ?? true)) return;
      }
    } catch (error) {
      this.log.debug(`A window may lie behind others: ${(error as Error).message}`);
    }
  }
}
