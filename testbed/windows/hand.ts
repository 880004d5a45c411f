import type { Socket } from 'node:net';
import { createInterface } from 'node:readline';
import { setTimeout as delay } from 'node:timers/promises';
import type { MenuLine } from '../../platform/desktop/fixture/surface-contract';

type Place = [x: number, y: number];

interface View {
  icons: Place[];
  balloons: string[];
  /** Titles of windows that stay above all others. */
  above: string[];
  /** The last opened first. */
  menus: (MenuLine & { place: Place })[][];
}

const PATIENCE_MS = 240_000;
const GLANCE_MS = 100;

/** The person at the screen of the Windows computer, who sees icons and menus, and uses the mouse. */
export class Hand {
  /** In the programs that run, in the order of their starts. */
  private eyes: { socket: Socket; answers: AsyncIterator<string> }[] = [];

  /** Lets the person see what this program shows. */
  take(socket: Socket): void {
    const eye = { socket, answers: createInterface(socket)[Symbol.asyncIterator]() };
    this.eyes.push(eye);
    socket.on('close', () => {
      this.eyes = this.eyes.filter((other) => other !== eye);
    });
  }

  /** The menu of the tray icon, or the one inside it that `path` leads to. */
  async readMenu(...path: string[]): Promise<MenuLine[]> {
    await this.goThrough(path, 'left');
    const lines = await this.seeMenu(path.length + 1);
    await this.closeMenus();
    return lines;
  }

  /** Either button opens the menu. */
  async choose(...path: string[]): Promise<void> {
    await this.goThrough(path, 'right');
  }

  /** Waits for the notice beside the tray icon and clicks on it. */
  async openBalloon(text: string): Promise<void> {
    await this.see(({ balloons }) => balloons.includes(text) || undefined);
    await this.order({ order: 'openBalloon' });
  }

  /** As after a crash of the Explorer. */
  async restartTaskbar(): Promise<void> {
    await this.order({ order: 'restartTaskbar' });
  }

  /** Waits until the windows with these titles lie above all others. */
  async seeAbove(...titles: string[]): Promise<void> {
    await this.see(({ above }) => `${above}` === `${titles}` || undefined);
  }

  /** Waits for the tray icon, clicks on it, and goes on from there. */
  private async goThrough(path: string[], button: 'left' | 'right'): Promise<void> {
    await this.press(await this.see(({ icons }) => icons[0]), button);
    for (const [index, label] of path.entries()) {
      const lines = await this.seeMenu(index + 1);
      const line = lines.find((one) => one.label === label);
      if (!line) throw new Error(`"${label}" is not among ${lines.map((one) => one.label)}`);
      await this.press(line.place, 'left');
    }
  }

  /** The menu that is the `depth`th of those open inside each other. */
  private seeMenu(depth: number): Promise<View['menus'][number]> {
    return this.see(({ menus }) => (menus.length === depth ? menus[0] : undefined));
  }

  private closeMenus(): Promise<unknown> {
    return this.see(async ({ menus }) => {
      if (menus.length > 0) await this.order({ order: 'escape' });
      return menus.length === 0 || undefined;
    });
  }

  /** Looks until `find` gives something. */
  private async see<T>(find: (view: View) => T | undefined | Promise<T | undefined>): Promise<T> {
    const end = Date.now() + PATIENCE_MS;
    for (;;) {
      const view = (await this.order({ order: 'look' })) as View | undefined;
      const found = view && (await find(view));
      if (found !== undefined) return found;
      if (Date.now() > end) throw new Error(`Not to be seen: ${find}. There is ${JSON.stringify(view)}`);
      await delay(GLANCE_MS);
    }
  }

  private async press(place: Place, button: 'left' | 'right'): Promise<void> {
    await this.order({ order: 'press', place, button });
  }

  /** Gives nothing while no program runs. */
  private async order(order: object): Promise<unknown> {
    // A second start ends soon.
    const eye = this.eyes[0];
    if (!eye) return undefined;
    eye.socket.write(`${JSON.stringify(order)}\n`);
    const { value, done } = await eye.answers.next();
    return done ? undefined : JSON.parse(value);
  }
}
