/*
 * Plays, in JavaScript, the AppKit and Foundation classes that a macOS script talks to, together
 * with a person who looks at the result and acts on it. `createSystem` builds one set of classes
 * around a shared `screen`: the script changes it through calls to the classes, and `person` reads
 * it and sends clicks back to the script's targets and delegates. Bytes for the script enter by
 * `receive`, wait in `unread` and are announced by a notification once the script runs its main
 * loop; its own output leaves through `send`.
 */
import { existsSync } from 'node:fs';
import { pathToFileURL } from 'node:url';
import { handlerOf } from '../mac-session/launch-services.mjs';
import { MainLoop } from './objective-c.mjs';

/** What the system has of the classes that the program's script uses, and what the person at the screen sees of them. */

class NSObject {
  /**
   * Subclasses inherit this, so those of AppKit must name their framework themselves.
   */
  static framework = 'Foundation';
  /**
   * Keys are selectors, "+" for the class and "-" for an instance. The first type is that of the
   * result, the others are those of the arguments. The JavaScript method joins the parts of the
   * selector: `initWithData:encoding:` is `initWithDataEncoding`.
   */
  static methods = { '+alloc': ['id'], '-init': ['id'] };

  static alloc() {
    return new this();
  }

  init() {
    return this;
  }
}

/** Declares methods that only keep a value, under the name that Objective-C gives to setters. */
function withProperties(Base, properties) {
  // The new class needs a table of its own, or the setters would be written into the one that it
  // inherits from `Base`. A subclass that declares `methods` again hides this table and therefore
  // spreads `super.methods` into its own.
  const Derived = class extends Base {
    static methods = {};
  };
  for (const [name, type] of Object.entries(properties)) {
    // For example, `toolTip` gives `setToolTip` in JavaScript and `-setToolTip:` in the table.
    const setter = `set${name[0].toUpperCase()}${name.slice(1)}`;
    Derived.methods[`-${setter}:`] = ['void', type];
    Derived.prototype[setter] = function (value) {
      this.values ??= {};
      this.values[name] = value;
    };
  }
  return Derived;
}

/**
 * Gives null for a missing object as well as for a value never set, while false and 0 come through
 * as they are. Callers can thus tell "set to false" from "not set".
 */
const kept = (object, name) => object?.values?.[name] ?? null;

/** @param send writes to the program. */
export function createSystem(send) {
  const screen = { trayItem: null, openMenu: null, notices: [], sounds: 0, isDark: false };
  const observers = [];
  // `unread` holds what the script has not fetched yet. Its arrival is announced only while
  // `isRunning` and `isWaiting` both hold; `hasEnded` lets the end be announced with nothing left
  // to read.
  let unread = Buffer.alloc(0);
  let hasEnded = false;
  let isWaiting = false;
  let isRunning = false;

  class NSString extends NSObject {
    static methods = {
      '-dataUsingEncoding:': ['id', 'integer'],
      '-initWithData:encoding:': ['id', 'id', 'integer'],
    };

    initWithDataEncoding(data, encoding) {
      if (encoding !== 4) throw new TypeError('Not UTF-8');
      // Gives a plain JavaScript string in place of an `NSString`. Because of `fatal`, bytes that
      // are not whole UTF-8 give null, as happens when a chunk ends in the middle of a character.
      try {
        return new TextDecoder('utf-8', { fatal: true }).decode(data.bytes);
      } catch {
        return null;
      }
    }
  }

  class NSData extends NSObject {
    constructor(bytes) {
      super();
      this.bytes = bytes;
    }
  }

  class NSFileHandle extends NSObject {
    static methods = {
      '+fileHandleWithStandardInput': ['id'],
      '+fileHandleWithStandardOutput': ['id'],
      '-writeData:': ['void', 'id'],
      '-availableData': ['id'],
      '-waitForDataInBackgroundAndNotify': ['void'],
    };

    static fileHandleWithStandardInput() {
      return standardInput;
    }

    static fileHandleWithStandardOutput() {
      return standardOutput;
    }

    writeData(data) {
      // Both handles are of the same class, so only their identity tells input from output.
      if (this !== standardOutput) throw new TypeError('Only the output can be written');
      send(data.bytes);
    }

    availableData() {
      if (this !== standardInput) throw new TypeError('Only the input can be read');
      // A pipe gives what it has, wherever that ends.
      const part = unread.subarray(0, 100);
      // With 250 bytes waiting, three calls give 100, 100 and 50. A further call gives empty data,
      // which after the end of the input is how the script learns of it.
      unread = unread.subarray(part.length);
      return new NSData(part);
    }

    waitForDataInBackgroundAndNotify() {
      // Asks for one notification only, so the script must ask again after each. The deferred
      // check announces bytes left over from the last read, for which no new `receive` may ever
      // come; deferring also lets the script finish its current step first.
      isWaiting = true;
      setImmediate(tellOfInput);
    }
  }
  const standardInput = new NSFileHandle();
  const standardOutput = new NSFileHandle();

  class NSNotificationCenter extends NSObject {
    static methods = {
      '+defaultCenter': ['id'],
      '-addObserver:selector:name:object:': ['void', 'id', 'SEL', 'id', 'id'],
    };

    static defaultCenter() {
      // `this` is the class that was asked, so each of the two kinds has its own single centre.
      return centers.get(this);
    }

    addObserverSelectorNameObject(observer, selector, name, object) {
      // Fails at registration, so a wrong selector shows at once and not only when something is
      // posted.
      if (!observer.answersTo(selector)) throw new TypeError(`${selector} is missing`);
      observers.push({ center: this, observer, selector, name, object });
    }
  }
  class NSDistributedNotificationCenter extends NSNotificationCenter {}
  const centers = new Map(
    [NSNotificationCenter, NSDistributedNotificationCenter].map((Center) => [Center, new Center()]),
  );

  function post(Center, name, object) {
    for (const one of observers) {
      // An observer registered without an object hears that name from any sender; otherwise the
      // posted object must be the very same one.
      const isMeant =
        one.center instanceof Center && one.name === name && (!one.object || one.object === object);
      if (isMeant) one.observer.receive(one.selector, new NSObject());
    }
  }

  function tellOfInput() {
    if (!isRunning || !isWaiting || (unread.length === 0 && !hasEnded)) return;
    // Cleared before posting, because the observer may ask for the next notification while it
    // handles this one. Clearing it afterwards would lose that request.
    isWaiting = false;
    post(NSNotificationCenter, 'NSFileHandleDataAvailableNotification', standardInput);
  }

  class NSURL extends NSObject {
    static methods = { '+URLWithString:': ['id', 'id'], '-path': ['id'] };

    static URLWithString(text) {
      const url = new NSURL();
      url.url = new URL(text);
      return url;
    }

    path() {
      return decodeURIComponent(this.url.pathname);
    }
  }

  class NSWorkspace extends NSObject {
    static framework = 'AppKit';
    static methods = { '+sharedWorkspace': ['id'], '-URLForApplicationToOpenURL:': ['id', 'id'] };

    static sharedWorkspace() {
      return new NSWorkspace();
    }

    URLForApplicationToOpenURL({ url }) {
      const handler = handlerOf(url.href);
      // The path becomes a file URL, in which a blank turns into %20; `path` above decodes it
      // again.
      return handler ? NSURL.URLWithString(pathToFileURL(handler).href) : null;
    }
  }

  class NSUserDefaults extends NSObject {
    static methods = { '+standardUserDefaults': ['id'], '-stringForKey:': ['id', 'id'] };

    static standardUserDefaults() {
      return new NSUserDefaults();
    }

    stringForKey(key) {
      return key === 'AppleInterfaceStyle' && screen.isDark ? 'Dark' : null;
    }
  }

  class NSImage extends withProperties(NSObject, { size: 'NSSize', template: 'bool' }) {
    static framework = 'AppKit';
    static methods = { ...super.methods, '-initWithContentsOfFile:': ['id', 'id'] };

    initWithContentsOfFile(path) {
      this.path = path;
      // An initializer may answer null, so a missing picture file shows up here as it would with
      // the real class.
      return existsSync(path) ? this : null;
    }
  }

  const entryProperties = { target: 'id', tag: 'integer', state: 'integer', enabled: 'bool', submenu: 'id' };
  class NSMenuItem extends withProperties(NSObject, entryProperties) {
    static framework = 'AppKit';
    static methods = {
      ...super.methods,
      '+separatorItem': ['id'],
      '-initWithTitle:action:keyEquivalent:': ['id', 'id', 'SEL', 'id'],
      '-tag': ['integer'],
    };

    static separatorItem() {
      // Has no title, which `seenMenu` shows as an empty label.
      return new NSMenuItem();
    }

    initWithTitleActionKeyEquivalent(title, action) {
      // These two stand on the object itself, not among the `values`, so they are read as
      // `item.title` and `item.action` and not through `kept`.
      Object.assign(this, { title, action });
      return this;
    }

    tag() {
      return kept(this, 'tag') ?? 0;
    }
  }

  class NSMenu extends withProperties(NSObject, { autoenablesItems: 'bool' }) {
    static framework = 'AppKit';
    static methods = { ...super.methods, '-addItem:': ['void', 'id'] };
    items = [];

    addItem(item) {
      if (!(item instanceof NSMenuItem)) throw new TypeError('Not a menu item');
      this.items.push(item);
    }
  }

  const buttonProperties = { target: 'id', action: 'SEL', image: 'id', toolTip: 'id' };
  class NSStatusBarButton extends withProperties(NSObject, buttonProperties) {
    static framework = 'AppKit';
    static methods = {
      ...super.methods,
      '-sendActionOn:': ['integer', 'integer'],
      '-performClick:': ['void', 'id'],
    };

    constructor(item) {
      super();
      this.item = item;
    }

    sendActionOn(mask) {
      return mask;
    }

    performClick() {
      // The menu belongs to the status item, not the button, hence the reference back. If a menu
      // is set at the time of the click, it opens and the button's target hears nothing; otherwise
      // the target gets the action.
      const menu = kept(this.item, 'menu');
      if (menu) screen.openMenu = menu;
      else kept(this, 'target')?.receive(kept(this, 'action'), this);
    }
  }

  class NSStatusItem extends withProperties(NSObject, { menu: 'id' }) {
    static framework = 'AppKit';
    static methods = { ...super.methods, '-button': ['id'] };
    itsButton = new NSStatusBarButton(this);

    button() {
      return this.itsButton;
    }
  }

  class NSStatusBar extends NSObject {
    static framework = 'AppKit';
    static methods = { '+systemStatusBar': ['id'], '-statusItemWithLength:': ['id', 'double'] };

    static systemStatusBar() {
      return new NSStatusBar();
    }

    statusItemWithLength() {
      if (screen.trayItem) throw new TypeError('One icon is enough');
      screen.trayItem = new NSStatusItem();
      return screen.trayItem;
    }
  }

  class NSDockTile extends withProperties(NSObject, { badgeLabel: 'id' }) {
    static framework = 'AppKit';
  }

  const applicationProperties = { delegate: 'id', applicationIconImage: 'id' };
  class NSApplication extends withProperties(NSObject, applicationProperties) {
    static framework = 'AppKit';
    static methods = {
      ...super.methods,
      '+sharedApplication': ['id'],
      '-setActivationPolicy:': ['bool', 'integer'],
      '-dockTile': ['id'],
      '-terminate:': ['void', 'id'],
      '-run': ['void'],
    };
    /**
     * Kept for the life of the application, so that a badge set through one call of `dockTile` is
     * still there at the next.
     */
    tile = new NSDockTile();

    static sharedApplication() {
      return application;
    }

    setActivationPolicy(policy) {
      this.policy = policy;
      return true;
    }

    dockTile() {
      return this.tile;
    }

    terminate() {
      process.exit(0);
    }

    run() {
      isRunning = true;
      // Input may have come before the loop ran and was then not announced, so it is checked again
      // here. This must be scheduled before the throw, which unwinds the script and gives control
      // back to Node; from then on the script runs only when it is called back.
      setImmediate(tellOfInput);
      throw new MainLoop();
    }
  }
  const application = new NSApplication();

  const noticeProperties = {
    identifier: 'id',
    title: 'id',
    informativeText: 'id',
    hasActionButton: 'bool',
    actionButtonTitle: 'id',
    soundName: 'id',
  };
  class NSUserNotification extends withProperties(NSObject, noticeProperties) {
    static methods = { ...super.methods, '-activationType': ['integer'], '-identifier': ['id'] };

    activationType() {
      // Stays 0 until `answerNotice` records how the person reacted.
      return this.activation ?? 0;
    }

    identifier() {
      return kept(this, 'identifier');
    }
  }

  class NSUserNotificationCenter extends withProperties(NSObject, { delegate: 'id' }) {
    static methods = {
      ...super.methods,
      '+defaultUserNotificationCenter': ['id'],
      '-deliverNotification:': ['void', 'id'],
      '-removeDeliveredNotification:': ['void', 'id'],
    };

    static defaultUserNotificationCenter() {
      // Lets a test play a system that offers no notification centre.
      return process.env.MAC_WITHOUT_CENTER ? null : center;
    }

    deliverNotification(notice) {
      const delegate = kept(this, 'delegate');
      // The delegate decides whether the notice is shown. Without a delegate, or when it declines,
      // the notice is dropped silently.
      if (!delegate?.receive('userNotificationCenter:shouldPresentNotification:', this, notice)) return;
      screen.notices.push(notice);
    }

    removeDeliveredNotification(notice) {
      // Compares the objects, not their identifiers, so the script must pass the same notice that
      // it delivered.
      screen.notices = screen.notices.filter((one) => one !== notice);
    }
  }
  const center = new NSUserNotificationCenter();

  // Each constant has its own name as its value, which is why `post` can be called with the plain
  // name.
  const textConstant = (name) => [name, { framework: 'Foundation', value: name }];
  const values = {
    constants: {
      ...Object.fromEntries(
        ['NSFileHandleDataAvailableNotification', 'NSUserNotificationDefaultSoundName'].map(textConstant),
      ),
      NSMakeSize: {
        framework: 'Foundation',
        // The `struct` tag names the type that `NSImage` declares for its `size`.
        value: (width, height) => ({ struct: 'NSSize', width, height }),
      },
    },
    // Text is a plain string here, so the one method that it needs is supplied separately.
    // `Buffer.from` encodes as UTF-8.
    textMethods: (text) => ({ dataUsingEncoding: () => new NSData(Buffer.from(text)) }),
    currentApplication: {
      displayNotification(informativeText, { withTitle: title }) {
        if (!this.includeStandardAdditions) throw new TypeError('The standard additions are not included');
        // Has the shape that `kept` reads, so `look` treats it like a delivered notice; with no
        // `soundName` it counts as silent.
        screen.notices.push({ values: { title, informativeText, hasActionButton: false } });
      },
      displayAlert(title, { message, as }) {
        if (!this.includeStandardAdditions) throw new TypeError('The standard additions are not included');
        if (!['informational', 'warning', 'critical'].includes(as)) throw new TypeError(`No such box: ${as}`);
        screen.box = { title, message };
        // The script stands still until somebody closes it. Here it never goes on.
        throw new MainLoop();
      },
    },
  };

  // Only a state of exactly 1 counts as checked, and only an explicit false as disabled, so an
  // entry whose properties were never set is plain and enabled. Submenus are followed to any
  // depth.
  const seenMenu = (menu) =>
    menu.items.map((item) => ({
      label: item.title ?? '',
      isChecked: kept(item, 'state') === 1,
      isDisabled: kept(item, 'enabled') === false,
      ...(kept(item, 'submenu') && { entries: seenMenu(kept(item, 'submenu')) }),
    }));

  // Follows the labels down through the submenus: `['Update', 'Check']` finds "Update", then looks
  // for "Check" in its submenu. An unknown label throws, but a disabled entry is passed over
  // silently, as a click on it would be.
  function choose(menu, path) {
    const [label, ...rest] = path;
    const item = menu.items.find((one) => one.title === label);
    if (!item) throw new Error(`"${label}" is not in the menu`);
    if (rest.length > 0) return choose(kept(item, 'submenu'), rest);
    if (kept(item, 'enabled') !== false) kept(item, 'target').receive(item.action, item);
    return undefined;
  }

  // The delegate is asked anew each time, so the menu reflects the present state of the script.
  const readDockMenu = () => kept(application, 'delegate').receive('applicationDockMenu:', application);

  return {
    classes: [
      ...[NSObject, NSString, NSData, NSFileHandle, NSNotificationCenter, NSDistributedNotificationCenter],
      ...[
        NSURL,
        NSWorkspace,
        NSUserDefaults,
        NSImage,
        NSMenuItem,
        NSMenu,
        NSStatusBarButton,
        NSStatusItem,
        NSStatusBar,
      ],
      ...[NSDockTile, NSApplication, NSUserNotification, NSUserNotificationCenter],
    ],
    values,

    /** The program has written, or has closed its end. */
    receive(bytes) {
      // Called without bytes, it marks the end of the input; what is still unread can be fetched
      // after that.
      if (bytes) unread = Buffer.concat([unread, bytes]);
      else hasEnded = true;
      tellOfInput();
    },

    /** What the person at the screen does. */
    person: {
      look: () => {
        const button = screen.trayItem?.itsButton;
        const image = kept(button, 'image');
        const dockMenu = readDockMenu();
        // `tray` is null as long as there is no icon or it has no image, and `menu` is null while
        // none is open.
        return {
          tray: image && {
            image: image.path,
            isTemplate: kept(image, 'template'),
            toolTip: kept(button, 'toolTip'),
          },
          menu: screen.openMenu && seenMenu(screen.openMenu),
          notices: screen.notices.map((notice) => ({
            title: kept(notice, 'title'),
            body: kept(notice, 'informativeText'),
            ...(kept(notice, 'hasActionButton') && { button: kept(notice, 'actionButtonTitle') }),
            hasSound: kept(notice, 'soundName') !== null,
          })),
          dock: {
            isVisible: application.policy === 0,
            image: kept(application, 'applicationIconImage')?.path,
            badge: kept(application.tile, 'badgeLabel'),
            menu: dockMenu ? seenMenu(dockMenu) : [],
          },
        };
      },
      readBox: () => screen.box,
      closeBox: () => process.exit(0),
      clickTray() {
        if (!screen.trayItem) throw new Error('There is no icon');
        // Forgets a menu left open, so that afterwards an open menu can only come from this click.
        screen.openMenu = null;
        screen.trayItem.itsButton.performClick();
      },
      chooseFromTray(path) {
        // Needs a menu opened by `clickTray` before. The menu closes with the choice, so each
        // further choice needs another click.
        const menu = screen.openMenu;
        screen.openMenu = null;
        choose(menu, path);
      },
      chooseFromDock: (path) => choose(readDockMenu(), path),
      clickDock: () =>
        kept(application, 'delegate').receive(
          'applicationShouldHandleReopen:hasVisibleWindows:',
          application,
          false,
        ),
      answerNotice({ title, part }) {
        // Finds the first shown notice with this title, so tests need distinct titles to reach a
        // later one.
        const notice = screen.notices.find((one) => kept(one, 'title') === title);
        // Must be set before the delegate is called, which can read it through `activationType`.
        // The notice stays on the screen until the script removes it.
        notice.activation = part === 'button' ? 2 : 1;
        kept(center, 'delegate').receive('userNotificationCenter:didActivateNotification:', center, notice);
      },
      useColours(isDark) {
        // Changed before posting, so that an observer that reads `AppleInterfaceStyle` already
        // gets the new value.
        screen.isDark = isDark;
        post(NSDistributedNotificationCenter, 'AppleInterfaceThemeChangedNotification');
      },
      /** The end of the session, or "Quit" in the dock. */
      quit: () => application.terminate(),
      // Ends with a failing exit code, unlike `quit` and `closeBox`, which end with 0.
      crash: () => process.exit(1),
    },
  };
}
