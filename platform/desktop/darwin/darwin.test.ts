import { chmodSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { Socket } from 'node:net';
import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { type MacScreen, startMacScreen } from '../../../testbed/mac-screen';
import type { DesktopNotification, NotificationOptions } from '../types';
import { MacSurface } from './surface';

/** The script runs as it stands, in a stand-in of `osascript`. */

const image = (name: string) => join(import.meta.dirname, '../../../assets/tray-icons/mac', `${name}.png`);
const eventually = (check: () => unknown) => vi.waitFor(check, { timeout: 20_000, interval: 20 });
const log = { error: vi.fn(), warn: vi.fn(), info: vi.fn(), debug: vi.fn() };
const quit = vi.fn();
const activate = vi.fn();

let programs: string;
let screen: MacScreen;
let surface: MacSurface;

beforeEach(async () => {
  vi.clearAllMocks();
  programs = mkdtempSync(join(homedir(), 'programs-'));
  vi.stubEnv('PATH', `${programs}${delimiter}${process.env['PATH']}`);
  screen = await startMacScreen(programs);
  surface = new MacSurface({ log, quit, activate });
});

afterEach(async () => {
  surface.close();
  await eventually(() => expect(screen.isInUse).toBe(false));
  screen.close();
  vi.unstubAllEnvs();
});

const sees = (view: object) => eventually(async () => expect(await screen.look()).toMatchObject(view));

function watch(options: NotificationOptions): { notification: DesktopNotification; events: unknown[] } {
  const notification = surface.createNotification(options);
  const events: unknown[] = [];
  for (const event of ['action', 'click', 'close', 'failed'] as const) {
    notification.on(event, () => events.push(event));
  }
  return { notification, events };
}

it('lets the system colour the plain tray image alone, and tells of its colours', async () => {
  const tray = surface.createTray(image('IconTemplate'));
  tray.setToolTip('Test program');
  await sees({ tray: { image: image('IconTemplate'), isTemplate: true, toolTip: 'Test program' } });
  tray.setImage(image('IconWithBadgeWhite'));
  await sees({ tray: { image: image('IconWithBadgeWhite'), isTemplate: false, toolTip: 'Test program' } });
  const heard: boolean[] = [];
  await surface.watchTheme((isDark) => heard.push(isDark));
  await eventually(() => expect(heard).toEqual([false]));
  await screen.does('useColours', true);
  await eventually(() => expect(heard).toEqual([false, true]));
});

it('runs what the user chose in the menu that he saw, whatever menu has come since', async () => {
  const tray = surface.createTray(image('IconTemplate'));
  tray.on('click', () => tray.popUpContextMenu());
  const open = vi.fn();
  tray.setContextMenu([
    { type: 'item', label: 'Dashboard', click: open },
    { type: 'quit', label: 'Exit' },
  ]);
  await sees({ tray: {} });
  await screen.readMenu();
  tray.setContextMenu([{ type: 'quit', label: 'Exit' }]);
  await screen.does('chooseFromTray', ['Dashboard']);
  await eventually(() => expect(open.mock.calls.length + quit.mock.calls.length).toBe(1));
  expect(quit).not.toHaveBeenCalled();
});

it('shows the dock as it was last described', async () => {
  const { dock } = surface;
  const open = vi.fn();
  dock.hide();
  dock.setMenu([{ type: 'item', label: 'Dashboard', click: open }]);
  dock.setIcon(image('IconWithBadgeBlack'));
  dock.setBadgeCount(3);
  dock.show();
  const menu = [{ label: 'Dashboard' }];
  await sees({ dock: { isVisible: true, image: image('IconWithBadgeBlack'), badge: '3', menu } });
  await screen.does('chooseFromDock', ['Dashboard']);
  await screen.does('clickDock');
  await eventually(() => expect([open, activate].map((spy) => spy.mock.calls.length)).toEqual([1, 1]));
  dock.setBadgeCount(0);
  dock.hide();
  await sees({ dock: { isVisible: false, badge: '' } });
});

it('tells each notice of its own button, click and end, and shows it again', async () => {
  const first = watch({ title: 'First', body: 'Body', action: 'Renew' });
  const second = watch({ title: 'Second', body: '', silent: true });
  first.notification.show();
  second.notification.show();
  const seenFirst = { title: 'First', body: 'Body', button: 'Renew', hasSound: true };
  const seenSecond = { title: 'Second', body: '', hasSound: false };
  await eventually(async () => expect((await screen.look()).notices).toEqual([seenFirst, seenSecond]));
  await screen.does('answerNotice', { title: 'First', part: 'button' });
  await screen.does('answerNotice', { title: 'Second', part: 'text' });
  await eventually(() => expect([first.events, second.events]).toEqual([['action'], ['click']]));
  first.notification.show();
  await eventually(async () => expect((await screen.look()).notices).toEqual([seenSecond, seenFirst]));
  second.notification.close();
  await eventually(async () => expect((await screen.look()).notices).toEqual([seenFirst]));
  expect(second.events).toEqual(['click', 'close']);
});

it('shows a notice without its button where the system gives buttons to bundles alone', async () => {
  vi.stubEnv('MAC_WITHOUT_CENTER', 'true');
  watch({ title: 'Title', body: 'Body', action: 'Renew' }).notification.show();
  await eventually(async () =>
    expect((await screen.look()).notices).toEqual([{ title: 'Title', body: 'Body', hasSound: false }]),
  );
});

it('says what the system refuses, and goes on', async () => {
  surface.createTray('/missing.png');
  await eventually(() => expect(log.warn).toHaveBeenCalledWith(expect.stringContaining('/missing.png')));
  surface.createTray(image('IconTemplate'));
  await sees({ tray: { image: image('IconTemplate') } });
});

it('tells the system only what has changed, and again what it refused', async () => {
  const write = vi.spyOn(Socket.prototype, 'write');
  const said = () =>
    write.mock.calls.map(([line]) => String(line)).filter((line) => line.startsWith('["show'));
  const tray = surface.createTray(image('IconTemplate'));
  const repeat = () => {
    tray.setImage(image('IconTemplate'));
    surface.dock.setMenu([{ type: 'quit', label: 'Exit' }]);
    surface.dock.setBadgeCount(2);
  };
  repeat();
  await sees({ tray: {}, dock: { badge: '2' } });
  const first = said().length;
  repeat();
  expect(said()).toHaveLength(first);
  const late = join(programs, 'late.png');
  tray.setImage(late);
  await eventually(() => expect(log.warn).toHaveBeenCalledWith(expect.stringContaining(late)));
  writeFileSync(late, '');
  tray.setImage(late);
  await sees({ tray: { image: late } });
});

it('ends a script that says nothing, and tries only once more', async () => {
  const starts = join(programs, 'starts.txt');
  const silent = join(programs, 'osascript');
  writeFileSync(silent, `#!/bin/sh\necho $$ >> '${starts}'\nexec sleep 1000\n`);
  chmodSync(silent, 0o755);
  const started = () => readFileSync(starts, 'utf8').trim().split('\n').map(Number);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  surface.createTray(image('IconTemplate'));
  for (const count of [1, 2]) {
    await eventually(() => expect(started()).toHaveLength(count));
    await vi.advanceTimersByTimeAsync(60_000);
  }
  const isGone = (id: number) => expect(() => process.kill(id, 0)).toThrow('ESRCH');
  await eventually(() => started().forEach(isGone));
  surface.createNotification({ title: 'Title', body: 'Body' }).show();
  surface.dock.show();
  expect(log.warn).toHaveBeenCalledTimes(4);
  expect(started()).toHaveLength(2);
});

it('says once, in a box of the system, what must not depend on notices', async () => {
  const text = { title: 'No browser', body: 'Install "one"' };
  surface.showBox(text);
  await eventually(async () =>
    expect(await screen.readBox()).toEqual({ title: text.title, message: text.body }),
  );
  surface.showBox(text);
  await screen.does('closeBox').catch(() => undefined);
  await eventually(() => expect(screen.isInUse).toBe(false));
  await eventually(() => {
    surface.showBox(text);
    return screen.readBox();
  });
});

it('brings everything back when the process of the system has crashed', async () => {
  surface.createTray(image('IconTemplate'));
  surface.dock.setBadgeCount(2);
  await sees({ tray: {}, dock: { badge: '2' } });
  await screen.does('crash').catch(() => undefined);
  await sees({ tray: { image: image('IconTemplate') }, dock: { badge: '2' } });
  expect(quit).not.toHaveBeenCalled();
});

it('ends the program when the user quits it in the dock', async () => {
  surface.dock.show();
  await sees({ dock: { isVisible: true } });
  await screen.does('quit').catch(() => undefined);
  await eventually(() => expect(quit).toHaveBeenCalledOnce());
});
