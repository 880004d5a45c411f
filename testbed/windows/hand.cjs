const { connect } = require('node:net');
const { createInterface } = require('node:readline');
const { isMainThread } = require('node:worker_threads');
const koffi = require('@koromix/koffi-win32-x64');

/**
 * The eyes and the hand of the person at the screen. Only within its own process does Windows tell what a menu says,
 * so the program loads this before its own script.
 */

// What the program starts has no hand of its own.
delete process.env.NODE_OPTIONS;
if (isMainThread) takeOrders();

function takeOrders() {
  const user32 = koffi.load('user32.dll');
  koffi.struct('Rectangle', { left: 'int', top: 'int', right: 'int', bottom: 'int' });
  const find = user32.func('void *FindWindowExW(void *parent, void *after, str16 className, str16 title)');
  const getRectangle = user32.func('bool GetWindowRect(void *window, _Out_ Rectangle *place)');
  const isVisible = user32.func('bool IsWindowVisible(void *window)');
  const ask = user32.func('void *SendMessageW(void *window, uint32_t message, void *wParam, void *lParam)');
  const getStyle = user32.func('int32_t GetWindowLongW(void *window, int index)');
  const getTitle = user32.func('int GetWindowTextW(void *window, _Out_ void *text, int size)');
  const countItems = user32.func('int GetMenuItemCount(void *menu)');
  const post = user32.func(
    'bool PostMessageW(void *window, uint32_t message, uintptr_t icon, intptr_t what)',
  );
  const getLabel = user32.func(
    'int GetMenuStringW(void *menu, uint32_t item, _Out_ void *text, int size, uint32_t flags)',
  );
  const getState = user32.func('uint32_t GetMenuState(void *menu, uint32_t item, uint32_t flags)');
  const getItemRectangle = user32.func(
    'bool GetMenuItemRect(void *window, void *menu, uint32_t item, _Out_ Rectangle *place)',
  );
  const moveTo = user32.func('bool SetCursorPos(int x, int y)');
  const mouse = user32.func(
    'void mouse_event(uint32_t flags, uint32_t x, uint32_t y, uint32_t data, uintptr_t info)',
  );

  const key = user32.func('void keybd_event(uint8_t key, uint8_t scan, uint32_t flags, uintptr_t info)');

  const registerMessage = user32.func('uint32_t RegisterWindowMessageW(str16 name)');
  const changeIcon = koffi.load('shell32.dll').func('bool Shell_NotifyIconW(uint32_t change, void *data)');

  const GWL_EXSTYLE = -20;
  const WS_EX_TOPMOST = 0x8;
  const BY_POSITION = 0x400;
  const MN_GETHMENU = 0x1e1;
  const WM_GETTEXT = 0xd;
  /** As the program has asked for it. */
  const WM_TRAY = 0x8002;
  const NIN_BALLOONUSERCLICK = 0x405;
  const NIM_DELETE = 2;
  /** NOTIFYICONDATAW */
  const ICON_SIZE = 976;
  const VK_ESCAPE = 0x1b;
  const KEY_UP = 2;
  const BUTTONS = { left: [0x2, 0x4], right: [0x8, 0x10] };

  const middle = ({ left, top, right, bottom }) => [(left + right) >> 1, (top + bottom) >> 1];

  function windowsOf(parent, className) {
    const found = [];
    for (;;) {
      const window = find(parent, found.at(-1) ?? null, className, null);
      if (!window) return found;
      found.push(window);
    }
  }

  function readMenu(window) {
    const menu = ask(window, MN_GETHMENU, null, null);
    return Array.from({ length: countItems(menu) }, (_, item) => {
      const text = Buffer.alloc(512);
      const length = getLabel(menu, item, text, 250, BY_POSITION);
      const state = getState(menu, item, BY_POSITION);
      const place = {};
      getItemRectangle(window, menu, item, place);
      return {
        // A single "&" marks the next letter as the entry's key.
        label: text.toString('utf16le', 0, 2 * length).replaceAll('&&', '&'),
        isChecked: (state & 0x8) !== 0,
        isDisabled: (state & 0x3) !== 0,
        place: middle(place),
      };
    });
  }

  const orders = {
    /** The icons in Wine's tray, their notices, and the open menus with the last opened first. */
    look: () => ({
      icons: windowsOf(null, '__winex11_standalone_tray')
        .flatMap((tray) => windowsOf(tray, '__winex11_tray_icon'))
        .map((icon) => {
          const place = {};
          getRectangle(icon, place);
          return middle(place);
        }),
      balloons: windowsOf(null, 'tooltips_class32')
        .filter(isVisible)
        .map((balloon) => {
          const text = Buffer.alloc(1024);
          ask(balloon, WM_GETTEXT, 500n, text);
          return text.toString('utf16le').replace(/\0.*$/s, '');
        }),
      above: windowsOf(null, 'STATIC')
        .filter((window) => getStyle(window, GWL_EXSTYLE) & WS_EX_TOPMOST)
        .map((window) => {
          const title = Buffer.alloc(512);
          return title.toString('utf16le', 0, 2 * getTitle(window, title, 250));
        }),
      menus: windowsOf(null, '#32768').filter(isVisible).map(readMenu),
    }),
    press({ place: [x, y], button }) {
      moveTo(x, y);
      for (const flags of BUTTONS[button]) mouse(flags, 0, 0, 0, 0);
    },
    /** Wine tells nobody of a click on a notice. Windows tells the window that has the icon. */
    openBalloon() {
      for (const window of windowsOf(null, 'STATIC')) post(window, WM_TRAY, 1, NIN_BALLOONUSERCLICK);
    },
    /** The new taskbar has no icons, and tells every window that it is there. */
    restartTaskbar() {
      const message = registerMessage('TaskbarCreated');
      for (const window of windowsOf(null, 'STATIC')) {
        const icon = Buffer.alloc(ICON_SIZE);
        icon.writeUInt32LE(ICON_SIZE);
        icon.writeBigUInt64LE(koffi.address(window), 8);
        icon.writeUInt32LE(1, 16);
        changeIcon(NIM_DELETE, icon);
        post(window, message, 0, 0);
      }
    },
    escape() {
      for (const flags of [0, KEY_UP]) key(VK_ESCAPE, 0, flags, 0);
    },
  };

  const outside = connect(Number(process.env.STAND_IN_PORT), '127.0.0.1').unref();
  outside.on('error', () => undefined);
  outside.write(`${JSON.stringify({ program: 'hand' })}\n`);
  createInterface(outside).on('line', (line) => {
    const { order, ...details } = JSON.parse(line);
    outside.write(`${JSON.stringify(orders[order](details) ?? null)}\n`);
  });
}
