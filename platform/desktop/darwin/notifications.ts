import { randomUUID } from 'node:crypto';
import { Emitter } from '../events';
import type { DesktopNotification, NotificationEvents, NotificationOptions } from '../types';
import type { ScreenProcess } from './screen-process';

/** The notifications of macOS. */
export class MacNotifications {
  /** What is on the screen. */
  private readonly shown = new Map<string, Emitter<NotificationEvents>>();

  constructor(private readonly screen: ScreenProcess) {
    screen.on('noticeClick', (id) => this.shown.get(id)?.emit('click'));
    screen.on('noticeAction', (id) => this.shown.get(id)?.emit('action'));
    screen.on('failure', (_order, reason, id) => this.shown.get(id ?? '')?.emit('failed', reason));
  }

  create({ title, body, action, silent: isSilent = false }: NotificationOptions): DesktopNotification {
    // The system keeps those of earlier runs, whose answers must find nothing.
    const id = randomUUID();
    const notice = new Emitter<NotificationEvents>();
    return Object.assign(notice, {
      show: () => {
        this.shown.set(id, notice);
        this.screen.order('showNotice', { id, title, body, action, isSilent });
      },
      close: () => {
        if (!this.shown.delete(id)) return;
        this.screen.order('removeNotice', { id });
        notice.emit('close');
      },
    });
  }
}
