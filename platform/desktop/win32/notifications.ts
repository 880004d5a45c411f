import { randomUUID } from 'node:crypto';
import { registry } from '../../host';
import { Emitter } from '../events';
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

/** The small notices of the tray icon, one at a time. Without a title and a body the present one goes. */
export type ShowBalloon = (title: string, body: string) => Promise<boolean>;

/**
 * Notifications of Windows, which it takes as a document. What the user does with one comes back as an address that
 * the document names. Only where a company limits PowerShell, a notice comes from the tray icon, without its button.
 */
export class ToastNotifications {
  private isRegistered = false;
  private onBalloon: ToastNotification | undefined;

  constructor(
    private readonly name: string,
    private readonly appId: string,
    private readonly showBalloon: ShowBalloon,
  ) {}

  create(options: NotificationOptions): DesktopNotification {
    return new ToastNotification(this, options);
  }

  async show(notice: ToastNotification): Promise<void> {
    const { tag, toast, options } = notice;
    try {
      this.register();
      await runPowerShell(SHOW, { appId: this.appId, group: GROUP, tag, toast });
    } catch (error) {
      if (!(await this.showBalloon(options.title, options.body))) throw error;
      this.onBalloon = notice;
    }
  }

  async remove(notice: ToastNotification): Promise<void> {
    if (this.onBalloon !== notice) {
      await runPowerShell(REMOVE, { appId: this.appId, group: GROUP, tag: notice.tag });
      return;
    }
    this.onBalloon = undefined;
    await this.showBalloon('', '');
  }

  clickBalloon(): void {
    this.onBalloon?.emit('click');
  }

  /** Windows shows nothing of a program whose name it doesn't know. */
  private register(): void {
    if (this.isRegistered) return;
    registry.write(`HKCU\\Software\\Classes\\AppUserModelId\\${this.appId}`, 'DisplayName', this.name);
    this.isRegistered = true;
  }
}

class ToastNotification extends Emitter<NotificationEvents> implements DesktopNotification {
  readonly tag = randomUUID().replaceAll('-', '').slice(0, TAG_LENGTH);
  readonly toast: string;
  /** Showing and closing, strictly one after the other. */
  private steps: Promise<unknown> = Promise.resolve();

  constructor(
    private readonly notifications: ToastNotifications,
    readonly options: NotificationOptions,
  ) {
    super();
    this.toast = options.toastXml ?? plainToast(options);
  }

  show(): void {
    this.steps = this.steps
      .then(() => this.notifications.show(this))
      .catch((error) => this.emit('failed', error.message));
  }

  close(): void {
    // One that Windows has no more is closed.
    this.steps = this.steps.then(() => this.notifications.remove(this)).catch(() => undefined);
  }
}

function plainToast({ title, body }: NotificationOptions): string {
  const texts = [title, body].map((text) => `<text>${escapeXml(text)}</text>`).join('');
  return `<toast><visual><binding template="ToastGeneric">${texts}</binding></visual></toast>`;
}
