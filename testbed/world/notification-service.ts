/*
 * Plays the notification service of a desktop on D-Bus and remembers what programs sent. Notify
 * adds to shown, CloseNotification marks an id as closed, and visible is worked out from the two.
 * Members reach the bus through the signatures at the end, which must fit the methods.
 */
import dbus from 'dbus-next';

/** The name under which programs look for the desktop's notifications. */
export const NOTIFICATIONS = 'org.freedesktop.Notifications';

const MARKS: Record<string, string> = { '&amp;': '&', '&lt;': '<', '&gt;': '>' };

/** What a desktop offers to programs with notifications. The signals play the user. */
export class NotificationService extends dbus.interface.Interface {
  /**
   * Only ever grows: an id is the place in this list plus one.
   */
  readonly shown: { replaces: number; title: string; body: string; actions: string[] }[] = [];

  private readonly closed = new Set<number>();

  GetCapabilities(): string[] {
    return ['body', 'actions', 'body-markup'];
  }

  Notify(
    _name: string,
    replaces: number,
    _icon: string,
    title: string,
    body: string,
    actions: string[],
  ): number {
    this.shown.push({ replaces, title, body, actions });
    return replaces || this.shown.length;
  }

  /** What the user sees now. */
  get visible(): { title: string; body: string }[] {
    // A single pass decodes each mark once: "&amp;lt;" becomes "&lt;" and no further.
    return this.shown
      .filter((_, index) => !this.closed.has(index + 1))
      .map(({ title, body }) => ({ title, body: body.replace(/&(amp|lt|gt);/g, (mark) => MARKS[mark]!) }));
  }

  CloseNotification(id: number): void {
    this.closed.add(id);
    this.NotificationClosed(id, 3);
  }

  /**
   * dbus-next sends the returned array as the arguments of the signal.
   */
  ActionInvoked(...signal: [id: number, key: string]) {
    return signal;
  }

  NotificationClosed(...signal: [id: number, reason: number]) {
    return signal;
  }
}
// Notify is declared with eight arguments; the method leaves out the last two, which it doesn't
// use.
NotificationService.configureMembers({
  methods: {
    GetCapabilities: { outSignature: 'as' },
    Notify: { inSignature: 'susssasa{sv}i', outSignature: 'u' },
    CloseNotification: { inSignature: 'u' },
  },
  signals: { ActionInvoked: { signature: 'us' }, NotificationClosed: { signature: 'uu' } },
});
