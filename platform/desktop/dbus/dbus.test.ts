import { spawn } from 'node:child_process';
import { once } from 'node:events';
import dbus, { type ClientInterface, type MessageBus, type ProxyObject, type Variant } from 'dbus-next';
import { afterAll, beforeAll, describe, expect, it, onTestFinished, vi } from 'vitest';
import { NOTIFICATIONS, NotificationService } from '../../../testbed/world/notification-service';
import { WATCHER, Watcher } from '../../../testbed/world/tray-panel';
import { type Machine, startMachine } from '../fixture/machine';
import type { DesktopNotification, Menu } from '../types';
import { BusNotifications } from './notifications';
import { SessionBus } from './session-bus';
import { watchTheme } from './theme';
import { StatusNotifierTray } from './tray';

/** The test plays the desktop: its panel, its notifications and its settings. */

const { Interface } = dbus.interface;

class Settings extends Interface {
  Read(): Variant {
    return new dbus.Variant('v', new dbus.Variant('u', 1));
  }

  SettingChanged(value: number) {
    return ['org.freedesktop.appearance', 'color-scheme', new dbus.Variant('u', value)];
  }
}
Settings.configureMembers({
  methods: { Read: { inSignature: 'ss', outSignature: 'v' } },
  signals: { SettingChanged: { signature: 'ssv' } },
});

const log = { error: vi.fn(), warn: vi.fn(), info: vi.fn(), debug: vi.fn() };
const eventually = (check: () => unknown) => vi.waitFor(check, { timeout: 10_000, interval: 20 });
let machine: Machine;
let system: MessageBus;
let bus: SessionBus;

beforeAll(async () => {
  machine = await startMachine();
  system = dbus.sessionBus();
  // An answer can be on its way when the last test ends the bus.
  system.on('error', () => undefined);
  bus = new SessionBus();
});

afterAll(async () => {
  bus.close();
  system.disconnect();
  await machine.stop();
});

describe('the tray', () => {
  const panel = new Watcher(WATCHER);
  let tray: StatusNotifierTray;
  let item: ProxyObject;
  let menu: ClientInterface;
  const read = async (name: string) =>
    (await item.getInterface('org.freedesktop.DBus.Properties')['Get']!('org.kde.StatusNotifierItem', name))
      .value;
  const quit = vi.fn();
  const clicked = vi.fn();

  beforeAll(async () => {
    tray = new StatusNotifierTray(bus, log, { id: 'Test', imagePath: '/images/plain.png', quit });
    await eventually(() => expect(log.warn).toHaveBeenCalledWith(expect.stringContaining('no tray icon')));
    // The panel starts later than the program.
    system.export('/StatusNotifierWatcher', panel);
    await system.requestName(WATCHER, 0);
    await eventually(() => expect(panel.icons).toHaveLength(1));
    item = await system.getProxyObject(panel.icons[0]!, '/StatusNotifierItem');
    menu = (await system.getProxyObject(panel.icons[0]!, await read('Menu'))).getInterface(
      'com.canonical.dbusmenu',
    );
  });

  it('shows its image and its text, and their changes', async () => {
    const changed = vi.fn();
    item.getInterface('org.kde.StatusNotifierItem').on('NewIcon', changed);
    expect(await read('IconName')).toBe('/images/plain.png');
    tray.setImage('/images/badge.png');
    tray.setToolTip('Test program');
    await eventually(() => expect(changed).toHaveBeenCalled());
    expect(await read('IconName')).toBe('/images/badge.png');
    expect(await read('Title')).toBe('Test program');
  });

  type Layout = [id: number, properties: Record<string, Variant>, children: Variant<Layout>[]];
  const readMenu = async () => {
    const [, [, , children]] = (await menu['GetLayout']!(0, -1, [])) as [number, Layout];
    return children.map((child) => child.value);
  };
  const plain = ([, properties, children]: Layout): unknown[] => [
    ...Object.values(properties).map(({ value }) => value),
    ...children.map((child) => plain(child.value)),
  ];
  const click = (id: number) => menu['Event']!(id, 'clicked', new dbus.Variant('i', 0), 0);

  it('shows its menu and runs what is clicked', async () => {
    const shown: Menu = [
      { type: 'item', label: 'Open a_b', click: () => clicked('open') },
      {
        type: 'submenu',
        label: 'Update',
        items: [
          {
            type: 'checkbox',
            label: 'Automatic',
            checked: true,
            enabled: false,
            click: () => clicked('automatic'),
          },
        ],
      },
      { type: 'separator' },
      { type: 'quit', label: 'Exit' },
    ];
    tray.setContextMenu(shown);
    const entries = await readMenu();
    expect(entries.map(plain)).toEqual([
      ['Open a__b'],
      ['Update', 'submenu', ['Automatic', 'checkmark', 1, false]],
      ['separator'],
      ['Exit'],
    ]);
    await click(entries[1]![2][0]!.value[0]);
    await click(entries[0]![0]);
    await click(entries[3]![0]);
    expect(clicked.mock.calls).toEqual([['open']]);
    expect(quit).toHaveBeenCalledOnce();
  });

  it('ignores a click on an entry of an earlier menu', async () => {
    tray.setContextMenu([{ type: 'item', label: 'Open', click: clicked }]);
    const [earlier] = await readMenu();
    tray.setContextMenu([{ type: 'quit', label: 'Exit' }]);
    clicked.mockClear();
    quit.mockClear();
    await click(earlier![0]);
    expect(clicked).not.toHaveBeenCalled();
    expect(quit).not.toHaveBeenCalled();
  });
});

describe('a notification', () => {
  const service = new NotificationService(NOTIFICATIONS);
  const notifications = () => new BusNotifications(bus, 'Test program');
  const watch = (notification: DesktopNotification) => {
    const events: string[] = [];
    for (const event of ['action', 'click', 'close', 'failed'] as const) {
      notification.on(event, () => events.push(event));
    }
    return events;
  };

  beforeAll(() => system.export('/org/freedesktop/Notifications', service));

  it('fails where the desktop has no such service, and shows once there is one', async () => {
    const notification = notifications().create({ title: 'Title', body: 'a < b', action: 'Renew' });
    const events = watch(notification);
    notification.show();
    await eventually(() => expect(events).toEqual(['failed']));
    await system.requestName(NOTIFICATIONS, 0);
    notification.show();
    await eventually(() => expect(service.shown).toHaveLength(1));
    expect(service.shown[0]).toEqual({
      replaces: 0,
      title: 'Title',
      body: 'a &lt; b',
      actions: ['default', '', 'action', 'Renew'],
    });
  });

  it('tells of its own action, click and closing only, and can be shown again', async () => {
    await system.requestName(NOTIFICATIONS, 0);
    const shared = notifications();
    const [first, second] = ['First', 'Second'].map((title) => shared.create({ title, body: '' }));
    const [heardFirst, heardSecond] = [watch(first!), watch(second!)];
    const base = service.shown.length;
    first!.show();
    await eventually(() => expect(service.shown).toHaveLength(base + 1));
    second!.show();
    await eventually(() => expect(service.shown).toHaveLength(base + 2));
    service.ActionInvoked(base + 1, 'action');
    service.ActionInvoked(base + 2, 'default');
    await eventually(() => expect([heardFirst, heardSecond]).toEqual([['action'], ['click']]));
    second!.show();
    await eventually(() =>
      expect(service.shown.at(-1)).toMatchObject({ title: 'Second', replaces: base + 2 }),
    );
    first!.close();
    await eventually(() => expect(heardFirst).toEqual(['action', 'close']));
    expect(heardSecond).toEqual(['click']);
  });
});

it('follows the colours of the desktop', async () => {
  const settings = new Settings('org.freedesktop.portal.Settings');
  system.export('/org/freedesktop/portal/desktop', settings);
  await system.requestName('org.freedesktop.portal.Desktop', 0);
  const heard: boolean[] = [];
  await watchTheme(bus, (isDark) => heard.push(isDark));
  settings.SettingChanged(2);
  await eventually(() => expect(heard).toEqual([true, false]));
});

it('shows the tray icon again after the bus has started anew', async () => {
  const address = `unix:path=${machine.home}/own-bus`;
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', address);
  const startBus = async () => {
    const options = ['--session', '--nofork', '--nopidfile', '--print-address', `--address=${address}`];
    const daemon = spawn('dbus-daemon', options);
    onTestFinished(() => void daemon.kill());
    await once(daemon.stdout, 'data');
    const panel = new Watcher(WATCHER);
    const connection = dbus.sessionBus({ busAddress: address });
    connection.on('error', () => undefined);
    connection.export('/StatusNotifierWatcher', panel);
    await connection.requestName(WATCHER, 0);
    return { panel, daemon };
  };
  const ownBus = new SessionBus();
  onTestFinished(() => ownBus.close());
  const first = await startBus();
  const tray = new StatusNotifierTray(ownBus, log, { id: 'Test', imagePath: '', quit: () => undefined });
  await eventually(() => expect(first.panel.icons).toHaveLength(1));
  first.daemon.kill();
  await once(first.daemon, 'exit');
  tray.setImage('/images/badge.png');
  const second = await startBus();
  await eventually(() => expect(second.panel.icons).toHaveLength(1));
  vi.unstubAllEnvs();
});

it('outlives its bus', async () => {
  const tray = new StatusNotifierTray(bus, log, { id: 'Test', imagePath: '', quit: () => undefined });
  const notification = new BusNotifications(bus, 'Test program').create({ title: 'Title', body: '' });
  const failed = new Promise((resolve) => notification.on('failed', resolve));
  notification.show();
  await machine.stop();
  tray.setImage('/images/badge.png');
  notification.show();
  expect(await failed).toEqual(expect.any(String));
});
