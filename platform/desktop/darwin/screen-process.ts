import { type ChildProcess, type ChildProcessByStdio, spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import type { Readable, Writable } from 'node:stream';
import { isDeepStrictEqual } from 'node:util';
import { toAsciiJson } from '../ascii-json';
import { Emitter } from '../events';
import type { SurfaceOptions } from '../surface';
import type { ScreenEvent, ScreenEvents, SingleOrders, StandingOrders } from './orders';
import script from './screen.js?raw';

/** A process that ends again and again would do so for ever. */
const MOST_STARTS = 5;
/** Where it runs as a program for Intel processors, the system can keep the script in an endless loop at its start. */
const SILENCE_MS = 60_000;

/** The one process that macOS lets show something of the program. It starts with the first order. */
export class ScreenProcess extends Emitter<ScreenEvents> {
  private child: ChildProcessByStdio<Writable, Readable, Readable> | undefined;
  private starts = 0;
  private isClosed = false;
  /** What a process that takes the place of another has to know, by the orders' names. */
  private readonly standing = new Map<string, object>();
  /** Those of them that the system didn't carry out. */
  private readonly refused = new Set<string>();

  constructor(private readonly options: Pick<SurfaceOptions, 'log' | 'quit'>) {
    super();
    this.on('failure', (order, reason) => {
      options.log.warn(`macOS refused "${order}": ${reason}`);
      this.refused.add(order);
    });
  }

  /** An order that says the same as before goes out again only if it was refused. */
  keep<Name extends keyof StandingOrders>(name: Name, details: StandingOrders[Name]): void {
    const wasRefused = this.refused.delete(name);
    if (!wasRefused && isDeepStrictEqual(this.standing.get(name), details)) return;
    this.standing.set(name, details);
    if (this.child) this.write(name, details);
    else this.start();
  }

  order<Name extends keyof SingleOrders>(name: Name, details: SingleOrders[Name]): void {
    if (!this.child) this.start();
    this.write(name, details);
  }

  close(): void {
    this.isClosed = true;
    this.child?.stdin.end();
  }

  private start(): void {
    if (this.isClosed || this.starts === MOST_STARTS) return;
    this.starts++;
    const { log } = this.options;
    const child = spawn('osascript', ['-l', 'JavaScript', '-e', script], {
      stdio: ['pipe', 'pipe', 'pipe'],
      // The keys that end a program in a terminal are for the program alone, which then ends this one.
      detached: true,
    });
    this.child = child;
    const silence = setTimeout(() => this.giveUp(child), SILENCE_MS).unref();
    child.stdin.on('error', () => undefined);
    createInterface(child.stdout).on('line', (line) => {
      clearTimeout(silence);
      const [name, ...details] = JSON.parse(line) as ScreenEvent;
      this.emit(name, ...details);
    });
    createInterface(child.stderr).on('line', (line) => log.info(`osascript: ${line}`));
    child.on('error', (error) => log.warn(`There is no tray icon: ${error.message}`));
    child.on('exit', (code) => {
      clearTimeout(silence);
      this.onExit(code);
    });
    for (const [name, details] of this.standing) this.write(name, details);
  }

  private giveUp(child: ChildProcess): void {
    this.options.log.warn('The process of the tray icon has said nothing since its start, and is ended');
    // The next one is the last: it helps if the computer has slept meanwhile, but an endless loop takes a whole processor.
    this.starts = Math.max(this.starts, MOST_STARTS - 1);
    child.kill('SIGKILL');
  }

  private onExit(code: number | null): void {
    this.child = undefined;
    if (this.isClosed) return;
    // So it ends when the user quits the program in the dock, and at the end of the session.
    if (code === 0) this.options.quit();
    else {
      this.options.log.warn(`The process of the tray icon ended with code ${code}`);
      this.start();
    }
  }

  private write(name: string, details: object): void {
    this.child?.stdin.write(`${toAsciiJson([name, details])}\n`);
  }
}
