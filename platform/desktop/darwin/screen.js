/*
 * Shows the program's icon, menus and notices on macOS, which takes them only from a process that waits in the
 * system's own main loop. `osascript` runs this text as it stands. What it shows arrives as data on its input, and
 * it ends with that input. ./orders.ts says what goes in and out.
 */
ObjC.import('AppKit');

const LENGTH_OF_IMAGE = -1;
const LEFT_OR_RIGHT_MOUSE_UP = (1 << 2) | (1 << 4);
const TRAY_IMAGE_POINTS = 18;
const POLICY_REGULAR = 0;
const POLICY_ACCESSORY = 1;
const NOTICE_CLICKED = 1;
const NOTICE_BUTTON_PRESSED = 2;
const UTF8 = 4;

const nil = $();
const application = $.NSApplication.sharedApplication;
const input = $.NSFileHandle.fileHandleWithStandardInput;
const output = $.NSFileHandle.fileHandleWithStandardOutput;

/** The system holds none of these by itself. */
let trayItem;
let dockMenu = nil;
const notices = new Map();

let unfinishedLine = '';

function tell(...event) {
  output.writeData($(`${JSON.stringify(event)}\n`).dataUsingEncoding(UTF8));
}

const orders = {
  showTray({ imagePath, toolTip }) {
    if (!trayItem) {
      trayItem = $.NSStatusBar.systemStatusBar.statusItemWithLength(LENGTH_OF_IMAGE);
      trayItem.button.setTarget(receiver);
      trayItem.button.setAction('trayClicked:');
      trayItem.button.sendActionOn(LEFT_OR_RIGHT_MOUSE_UP);
    }
    const image = readImage(imagePath);
    image.setSize($.NSMakeSize(TRAY_IMAGE_POINTS, TRAY_IMAGE_POINTS));
    // The system gives such an image the colour that suits the menu bar.
    image.setTemplate(imagePath.endsWith('Template.png'));
    trayItem.button.setImage(image);
    trayItem.button.setToolTip(toolTip);
  },

  openTrayMenu({ entries }) {
    // An icon that keeps its menu reports no clicks.
    trayItem.setMenu(createMenu(entries, 'trayEntryChosen:'));
    trayItem.button.performClick(nil);
    trayItem.setMenu(nil);
  },

  showDock({ isVisible, imagePath, badge, entries }) {
    dockMenu = createMenu(entries, 'dockEntryChosen:');
    if (imagePath) application.setApplicationIconImage(readImage(imagePath));
    application.setActivationPolicy(isVisible ? POLICY_REGULAR : POLICY_ACCESSORY);
    application.dockTile.setBadgeLabel(badge);
  },

  watchColours() {
    $.NSDistributedNotificationCenter.defaultCenter.addObserverSelectorNameObject(
      receiver,
      'coloursChanged:',
      'AppleInterfaceThemeChangedNotification',
      nil,
    );
    tellColours();
  },

  showNotice({ id, title, body, action, isSilent }) {
    const center = $.NSUserNotificationCenter.defaultUserNotificationCenter;
    if (center.isNil()) {
      // The system may keep its notification center for bundled applications. Then there is no button.
      const current = Application.currentApplication();
      current.includeStandardAdditions = true;
      current.displayNotification(body, { withTitle: title });
      return;
    }
    center.setDelegate(receiver);
    // In place of one that is still there, the system would show the new one without a word.
    orders.removeNotice({ id });
    const notice = $.NSUserNotification.alloc.init;
    notice.setIdentifier(id);
    notice.setTitle(title);
    notice.setInformativeText(body);
    notice.setHasActionButton(action !== undefined);
    if (action !== undefined) notice.setActionButtonTitle(action);
    if (!isSilent) notice.setSoundName($.NSUserNotificationDefaultSoundName);
    notices.set(id, notice);
    center.deliverNotification(notice);
  },

  removeNotice({ id }) {
    if (!notices.has(id)) return;
    $.NSUserNotificationCenter.defaultUserNotificationCenter.removeDeliveredNotification(notices.get(id));
    notices.delete(id);
  },
};

function readImage(path) {
  const image = $.NSImage.alloc.initWithContentsOfFile(path);
  if (image.isNil()) throw new Error(`No image can be read from ${path}`);
  return image;
}

function createMenu(entries, action) {
  const menu = $.NSMenu.alloc.init;
  menu.setAutoenablesItems(false);
  for (const entry of entries) menu.addItem(createEntry(entry, action));
  return menu;
}

function createEntry({ id, label, isChecked, isDisabled, entries }, action) {
  if (label === undefined) return $.NSMenuItem.separatorItem;
  const item = $.NSMenuItem.alloc.initWithTitleActionKeyEquivalent(label, action, '');
  item.setTarget(receiver);
  item.setTag(id);
  item.setState(isChecked ? 1 : 0);
  item.setEnabled(!isDisabled);
  if (entries) item.setSubmenu(createMenu(entries, action));
  return item;
}

function tellColours() {
  // In light colours there is no such value.
  const style = $.NSUserDefaults.standardUserDefaults.stringForKey('AppleInterfaceStyle');
  tell('colours', !style.isNil() && style.js === 'Dark');
}

function readInput() {
  // The program writes plain ASCII, so no character is ever cut in two.
  const text = $.NSString.alloc.initWithDataEncoding(input.availableData, UTF8).js;
  if (text === '') {
    application.terminate(nil);
    return;
  }
  const lines = (unfinishedLine + text).split('\n');
  unfinishedLine = lines.pop();
  for (const line of lines) {
    const [name, details] = JSON.parse(line);
    try {
      orders[name](details);
    } catch (error) {
      tell('failure', name, String(error), details.id);
    }
  }
  input.waitForDataInBackgroundAndNotify;
}

const method = (result, parameters, implementation) => ({ types: [result, parameters], implementation });

ObjC.registerSubclass({
  name: 'KeywardReceiver',
  superclass: 'NSObject',
  methods: {
    'inputArrived:': method('void', ['id'], () => readInput()),
    'coloursChanged:': method('void', ['id'], () => tellColours()),
    'trayClicked:': method('void', ['id'], () => tell('trayClick')),
    // A whole number can come as text.
    'trayEntryChosen:': method('void', ['id'], (item) => tell('trayEntry', Number(item.tag))),
    'dockEntryChosen:': method('void', ['id'], (item) => tell('dockEntry', Number(item.tag))),
    'applicationDockMenu:': method('id', ['id'], () => dockMenu),
    'applicationShouldHandleReopen:hasVisibleWindows:': method('bool', ['id', 'bool'], () => {
      tell('activate');
      return false;
    }),
    // The system would show none while the program is in front.
    'userNotificationCenter:shouldPresentNotification:': method('bool', ['id', 'id'], () => true),
    'userNotificationCenter:didActivateNotification:': method('void', ['id', 'id'], (_center, notice) => {
      const activation = Number(notice.activationType);
      if (activation === NOTICE_CLICKED) tell('noticeClick', notice.identifier.js);
      if (activation === NOTICE_BUTTON_PRESSED) tell('noticeAction', notice.identifier.js);
    }),
  },
});

const receiver = $.KeywardReceiver.alloc.init;
application.setDelegate(receiver);
application.setActivationPolicy(POLICY_ACCESSORY);
$.NSNotificationCenter.defaultCenter.addObserverSelectorNameObject(
  receiver,
  'inputArrived:',
  $.NSFileHandleDataAvailableNotification,
  input,
);
// Without arguments, naming a method is calling it.
input.waitForDataInBackgroundAndNotify;
tell('ready');
application.run;
