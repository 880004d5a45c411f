import { randomUUID } from 'node:crypto';
import { Emitter } from '../events';
import type { DesktopNotification, NotificationEvents, NotificationOptions } from '../types';
import type { ScreenProcess } from './screen-process';

/** The notifications of macOS. */
export class MacNotifications {
  /** What is on the screen. */
  private readonly shown = new Map<string, MacNotification>();

  constructor(private readonly screen: ScreenProcess) {
    screen.on('noticeClick', (id) => this.shown.get(id)?.emit('click'));
    screen.on('noticeAction', (id) => this.shown.get(id)?.emit('action'));
    screen.on('failure', (_order, reason, id) => this.shown.get(id ?? '')?.emit('failed', reason));
  }

  create(options: NotificationOptions): DesktopNotification {
    return new MacNotification(this, options);
  }

  show(notification: MacNotification): void {
    const { id, options } = notification;
    const { title, body, action, silent: isSilent = false } = options;
    this.shown.set(id, notification);
    this.screen.order('showNotice', { id, title, body, action, isSilent });
  }

  close(notification: MacNotification): void {
    if (!this.shown.delete(notification.id)) return;
    this.screen.order('removeNotice', { id: notification.id });
    notification.emit('close');
  }
}

class MacNotification extends Emitter<NotificationEvents> implements DesktopNotification {
  /** The system keeps those of earlier runs, whose answers must find nothing. */
  readonly id = randomUUID();

  constructor(
    private readonly notifications: MacNotifications,
    readonly options: NotificationOptions,
  ) {
    super();
  }

  show(): void {
    this.notifications.show(this);
  }

  close(): void {
    this.notifications.close(this);
  }
}
