import { randomUUID } from 'node:crypto';
import { Emitter } from '../events';
import { run } from '../run';
import type { DesktopNotification, NotificationEvents, NotificationOptions } from '../types';
import { escapeXml } from '../xml';
import { runPowerShell } from './power-shell';

const TYPES = [
  '[Windows.UI.Notifications.ToastNotificationManager, Windows.UI.Notifications, ContentType = WindowsRuntime]',
  '[Windows.Data.Xml.Dom.XmlDocument, Windows.Data.Xml.Dom.XmlDocument, ContentType = WindowsRuntime]',
].map((type) => `$null = ${type}`);

const SHOW = [
  ...TYPES,
  '$document = New-Object Windows.Data.Xml.Dom.XmlDocument',
  '$document.LoadXml($data.toast)',
  '$toast = New-Object Windows.UI.Notifications.ToastNotification $document',
  '$toast.Tag = $data.tag',
  '$toast.Group = $data.group',
  '[Windows.UI.Notifications.ToastNotificationManager]::CreateToastNotifier($data.appId).Show($toast)',
];

const REMOVE = [
  ...TYPES,
  '[Windows.UI.Notifications.ToastNotificationManager]::History.Remove($data.tag, $data.group, $data.appId)',
];

const GROUP = 'notices';
/** Older versions of Windows take no longer one. */
const TAG_LENGTH = 16;

/**
 * Notifications of Windows, which it takes as a document. What the user does with one comes back as an address that
 * the document names.
 */
export class ToastNotifications {
  private registration: Promise<unknown> | undefined;

  constructor(
    private readonly name: string,
    private readonly appId: string,
  ) {}

  create(options: NotificationOptions): DesktopNotification {
    return new ToastNotification(this, options);
  }

  async show(tag: string, toast: string): Promise<void> {
    this.registration ??= this.register();
    await this.registration;
    await runPowerShell(SHOW, { appId: this.appId, group: GROUP, tag, toast });
  }

  async remove(tag: string): Promise<void> {
    await runPowerShell(REMOVE, { appId: this.appId, group: GROUP, tag });
  }

  /** Windows shows nothing of a program whose name it doesn't know. */
  private register(): Promise<unknown> {
    const key = `HKCU\\Software\\Classes\\AppUserModelId\\${this.appId}`;
    return run('reg', ['add', key, '/v', 'DisplayName', '/d', this.name, '/f']);
  }
}

class ToastNotification extends Emitter<NotificationEvents> implements DesktopNotification {
  private readonly tag = randomUUID().replaceAll('-', '').slice(0, TAG_LENGTH);
  /** Showing and closing, strictly one after the other. */
  private steps: Promise<unknown> = Promise.resolve();

  constructor(
    private readonly notifications: ToastNotifications,
    private readonly options: NotificationOptions,
  ) {
    super();
  }

  show(): void {
    const toast = this.options.toastXml ?? plainToast(this.options);
    this.steps = this.steps
      .then(() => this.notifications.show(this.tag, toast))
      .catch((error) => this.emit('failed', error.message));
  }

  close(): void {
    // One that Windows has no more is closed.
    this.steps = this.steps.then(() => this.notifications.remove(this.tag)).catch(() => undefined);
  }
}

function plainToast({ title, body }: NotificationOptions): string {
  const texts = [title, body].map((text) => `<text>${escapeXml(text)}</text>`).join('');
  return `<toast><visual><binding template="ToastGeneric">${texts}</binding></visual></toast>`;
}
