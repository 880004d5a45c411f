import { connect } from 'node:net';
import { createInterface } from 'node:readline';
import type { DesktopNotification, MenuItem, Tray } from '../../platform/desktop/types';
import { WindowsSurface } from '../../platform/desktop/win32/surface';

/** Runs on Windows, and does with the surface what the test outside asks for. Functions travel as numbers. */

const outside = connect(Number(process.env['STAND_IN_PORT']), '127.0.0.1');
const tell = (...event: unknown[]) => outside.write(`${JSON.stringify(event)}\n`);
const log = (text: string) => tell('log', text);
const surface = new WindowsSurface({
  name: 'Test program',
  appId: 'test.program',
  systemThread: process.argv[2]!,
  log: { error: log, warn: log, info: log, debug: log },
  quit: () => tell('quit'),
  activate: () => undefined,
});
let tray: Tray;
const notices: DesktopNotification[] = [];

const revive = (item: MenuItem): MenuItem => {
  if (item.type === 'submenu') return { ...item, items: item.items.map(revive) };
  return 'click' in item ? { ...item, click: () => tell('chosen', item.click) } : item;
};

const orders: Record<string, (...details: never[]) => void> = {
  createTray(image: string) {
    tray = surface.createTray(image);
    tray.on('click', () => tell('click'));
  },
  setImage: (path: string) => tray.setImage(path),
  setToolTip: (text: string) => tray.setToolTip(text),
  setContextMenu: (menu: MenuItem[]) => tray.setContextMenu(menu.map(revive)),
  popUpContextMenu: () => tray.popUpContextMenu(),
  show(id: number, title: string, body: string) {
    notices[id] ??= surface.createNotification({ title, body });
    notices[id].show();
  },
  closeNotice: (id: number) => notices[id]?.close(),
  close() {
    void surface.close();
    // The thread behind it is all that keeps the process now.
    outside.end();
  },
};

outside.write(`${JSON.stringify({ program: 'surface' })}\n`);
createInterface(outside).on('line', (line) => {
  const [order, ...details] = JSON.parse(line) as [string, ...never[]];
  orders[order]!(...details);
});
