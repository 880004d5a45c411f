import dbus, { type ClientInterface } from 'dbus-next';
import { Emitter } from '../events';
import type { DesktopNotification, NotificationEvents, NotificationOptions } from '../types';
import type { SessionBus } from './session-bus';

const NAME = 'org.freedesktop.Notifications';
const ACTION = 'action';
/** What a click on the notification itself is called in the protocol. */
const CLICK = 'default';

/** Notifications through the desktop's service org.freedesktop.Notifications. */
export class BusNotifications {
  private service: Promise<ClientInterface> | undefined;
  /** What is on the screen, by the service's numbers. */
  private readonly shown = new Map<number, BusNotification>();

  constructor(
    private readonly bus: SessionBus,
    private readonly applicationName: string,
  ) {}

  create(options: NotificationOptions): DesktopNotification {
    return new BusNotification(this, options);
  }

  /** Returns the service's number. An earlier one is replaced on the screen. */
  async notify(notification: BusNotification, earlier: number): Promise<number> {
    this.service ??= this.connect();
    try {
      const service = await this.service;
      const { title, body, silent, action } = notification.options;
      const capabilities: string[] = await this.bus.answer(service['GetCapabilities']!());
      const call: Promise<number> = service['Notify']!(
        this.applicationName,
        earlier,
        '',
        title,
        capabilities.includes('body-markup') ? body.replace(/[&<>]/g, escapeMarkup) : body,
        [CLICK, '', ...(action ? [ACTION, action] : [])],
        silent ? { 'suppress-sound': new dbus.Variant('b', true) } : {},
        -1,
      );
      const id = await this.bus.answer(call);
      this.shown.set(id, notification);
      return id;
    } catch (error) {
      this.service = undefined;
      throw error;
    }
  }

  async close(id: number): Promise<void> {
    const service = await this.service;
    if (service) await this.bus.answer(service['CloseNotification']!(id));
  }

  private async connect(): Promise<ClientInterface> {
    const service = (await this.bus.object(NAME, '/org/freedesktop/Notifications')).getInterface(NAME);
    // A signal can come together with the answer that tells the notification's number, and be heard before it.
    service.on('ActionInvoked', (id: number, key: string) => {
      setImmediate(() => this.shown.get(id)?.emit(key === CLICK ? 'click' : 'action'));
    });
    service.on('NotificationClosed', (id: number) => {
      setImmediate(() => {
        this.shown.get(id)?.onClosed();
        this.shown.delete(id);
      });
    });
    return service;
  }
}

class BusNotification extends Emitter<NotificationEvents> implements DesktopNotification {
  /** 0 while nothing is on the screen. */
  private id = 0;
  /** Showing and closing, strictly one after the other. */
  private steps: Promise<unknown> = Promise.resolve();

  constructor(
    private readonly notifications: BusNotifications,
    readonly options: NotificationOptions,
  ) {
    super();
  }

  show(): void {
    this.steps = this.steps.then(async () => {
      try {
        this.id = await this.notifications.notify(this, this.id);
      } catch (error) {
        this.emit('failed', (error as Error).message);
      }
    });
  }

  close(): void {
    this.steps = this.steps.then(async () => {
      // Where the service has gone, so has the notification.
      if (this.id !== 0) await this.notifications.close(this.id).catch(() => undefined);
    });
  }

  onClosed(): void {
    this.id = 0;
    this.emit('close');
  }
}

const escapeMarkup = (character: string) => ({ '&': '&amp;', '<': '&lt;' })[character] ?? '&gt;';
