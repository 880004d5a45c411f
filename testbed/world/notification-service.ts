import dbus from 'dbus-next';

/** The name under which programs look for the desktop's notifications. */
export const NOTIFICATIONS = 'org.freedesktop.Notifications';

/** What a desktop offers to programs with notifications. The signals play the user. */
export class NotificationService extends dbus.interface.Interface {
  readonly shown: { replaces: number; title: string; body: string; actions: string[] }[] = [];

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

  CloseNotification(id: number): void {
    this.NotificationClosed(id, 3);
  }

  ActionInvoked(...signal: [id: number, key: string]) {
    return signal;
  }

  NotificationClosed(...signal: [id: number, reason: number]) {
    return signal;
  }
}
NotificationService.configureMembers({
  methods: {
    GetCapabilities: { outSignature: 'as' },
    Notify: { inSignature: 'susssasa{sv}i', outSignature: 'u' },
    CloseNotification: { inSignature: 'u' },
  },
  signals: { ActionInvoked: { signature: 'us' }, NotificationClosed: { signature: 'uu' } },
});
