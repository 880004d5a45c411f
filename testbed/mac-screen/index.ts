import { chmodSync, writeFileSync } from 'node:fs';
import { createServer, type Socket } from 'node:net';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { setTimeout as delay } from 'node:timers/promises';

export interface SeenEntry {
  /** Empty for a line between entries. */
  label: string;
  isChecked: boolean;
  isDisabled: boolean;
  entries?: SeenEntry[];
}

export interface MacView {
  tray: { image: string; isTemplate: boolean; toolTip: string } | null;
  /** The one that is open. */
  menu: SeenEntry[] | null;
  notices: { title: string; body: string; button?: string; hasSound: boolean }[];
  dock: { isVisible: boolean; image?: string; badge: string | null; menu: SeenEntry[] };
}

interface Deeds {
  look: [];
  /** In the menu that is open. */
  chooseFromTray: [path: string[]];
  chooseFromDock: [path: string[]];
  clickDock: [];
  answerNotice: [answer: { title: string; part: 'text' | 'button' }];
  /** Of the system itself, where such a box has come last. */
  closeBox: [];
  useColours: [isDark: boolean];
  quit: [];
  crash: [];
}

/** The screen of a Mac, where `osascript` shows what its script says, and the person in front of it. */
export interface MacScreen {
  /** Fails while no script runs. */
  look(): Promise<MacView>;
  /** What the box of the system says that has come last. */
  readBox(): Promise<{ title: string; message: string }>;
  does<Name extends keyof Deeds>(name: Name, ...details: Deeds[Name]): Promise<void>;
  /** Clicks on the tray icon and reads the menu, or the one inside it that the path leads to. */
  readMenu(...path: string[]): Promise<SeenEntry[]>;
  /** Clicks on the tray icon and goes through the menu. */
  choose(...path: string[]): Promise<void>;
  /** Whether a script runs that can show something. */
  readonly isInUse: boolean;
  close(): void;
}

const GLANCE_MS = 20;
const PATIENCE_MS = 20_000;

/** Puts an `osascript` that uses the screen into the folder, which belongs on PATH. */
export async function startMacScreen(programs: string): Promise<MacScreen> {
  const scripts: { socket: Socket; waiting: ((line: string) => void)[] }[] = [];
  const server = createServer((socket) => {
    const waiting: ((line: string) => void)[] = [];
    const entry = { socket, waiting };
    scripts.push(entry);
    socket.on('close', () => {
      scripts.splice(scripts.indexOf(entry), 1);
      for (const settle of waiting.splice(0)) settle('{"error":"The script has ended"}');
    });
    socket.on('error', () => undefined);
    createInterface(socket).on('line', (line) => waiting.shift()?.(line));
  });
  const address = join(programs, 'screen.sock');
  await new Promise<void>((resolve) => server.listen(address, resolve));
  const program = join(programs, 'osascript');
  const script = join(import.meta.dirname, 'osascript.mjs');
  writeFileSync(program, `#!/bin/sh\nMAC_SCREEN='${address}' exec '${process.execPath}' '${script}' "$@"\n`);
  chmodSync(program, 0o755);

  const ask = async (...deed: unknown[]): Promise<unknown> => {
    const latest = scripts.at(-1);
    if (!latest) throw new Error('No script runs');
    const { socket, waiting } = latest;
    const line = new Promise<string>((resolve) => waiting.push(resolve));
    socket.write(`${JSON.stringify(deed)}\n`);
    const { value, error } = JSON.parse(await line) as { value?: unknown; error?: string };
    if (error !== undefined) throw new Error(error);
    return value;
  };
  const look = () => ask('look') as Promise<MacView>;
  const openMenu = async (): Promise<SeenEntry[]> => {
    await ask('clickTray');
    for (const end = Date.now() + PATIENCE_MS; Date.now() < end; await delay(GLANCE_MS)) {
      const { menu } = await look();
      if (menu) return menu;
    }
    throw new Error('No menu opens');
  };
  return {
    look,
    readBox: () => ask('readBox') as ReturnType<MacScreen['readBox']>,
    async does(...deed) {
      await ask(...deed);
    },
    async readMenu(...path) {
      let entries = await openMenu();
      for (const label of path) entries = entries.find((entry) => entry.label === label)?.entries ?? [];
      return entries;
    },
    async choose(...path) {
      await openMenu();
      await ask('chooseFromTray', path);
    },
    get isInUse() {
      return scripts.length > 0;
    },
    close() {
      server.close();
      for (const { socket } of scripts) socket.destroy();
    },
  };
}
