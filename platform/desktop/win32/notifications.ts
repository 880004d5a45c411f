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

const HISTORY = '[Windows.UI.Notifications.ToastNotificationManager]::History';
const REMOVE = [
  ...TYPES,
  // One that Windows has no more is closed.
  `foreach ($tag in $data.tags) { try { ${HISTORY}.Remove($tag, $data.group, $data.appId) } catch {} }`,
];

const GROUP = 'notices';
/** Older versions of Windows take no longer one. */
const TAG_LENGTH = 16;

/** The small notices of the tray icon, one at a time. Without a title and a body the present one goes. */
export type ShowBalloon = (title: string, body: string) => Promise<boolean>;

interface ToastNotification extends Emitter<NotificationEvents>, DesktopNotification {
  readonly options: NotificationOptions;
  readonly tag: string;
  /** As far as the program knows: the user may have closed it. */
  isShown: boolean;
}

/**
 * Notifications of Windows, which it takes as a document. What the user does with one comes back as an address that
 * the document names. Only where a company limits PowerShell, a notice comes from the tray icon, without its button.
 */
export class ToastNotifications {
  private isRegistered = false;
  private onBalloon: ToastNotification | undefined;
  private readonly toShow = new Set<ToastNotification>();
  private readonly toRemove = new Set<ToastNotification>();
  private working: Promise<void> | undefined;

  constructor(
    private readonly name: string,
    private readonly appId: string,
    private readonly showBalloon: ShowBalloon,
  ) {}

  create(options: NotificationOptions): DesktopNotification {
    const notice: ToastNotification = Object.assign(new Emitter<NotificationEvents>(), {
      options,
      tag: randomUUID().replaceAll('-', '').slice(0, TAG_LENGTH),
      isShown: false,
      show: () => {
        this.toShow.add(notice);
        this.work();
      },
      close: () => {
        this.toShow.delete(notice);
        if (notice.isShown) this.toRemove.add(notice);
        this.work();
      },
    });
    return notice;
  }

  /** Shows nothing more, and waits until what was closed is gone. */
  async close(): Promise<void> {
    this.toShow.clear();
    await this.working;
  }

  private work(): void {
    this.working ??= this.workOff();
  }

  /** One PowerShell at a time: each keeps the computer busy for a second. */
  private async workOff(): Promise<void> {
    // Those that are closed in one go are removed in one go.
    await Promise.resolve();
    while (this.toRemove.size + this.toShow.size > 0) {
      const [next] = this.toShow;
      if (this.toRemove.size > 0) await this.removeAll();
      else await this.showNext(next!);
    }
    this.working = undefined;
  }

  private async showNext(notice: ToastNotification): Promise<void> {
    const { tag, options } = notice;
    const toast = options.toastXml ?? plainToast(options);
    this.toShow.delete(notice);
    notice.isShown = true;
    try {
      this.register();
      await runPowerShell(SHOW, { appId: this.appId, group: GROUP, tag, toast });
    } catch (error) {
      const isShown = await this.showBalloon(options.title, options.body).catch(() => false);
      if (isShown) this.onBalloon = notice;
      else notice.emit('failed', (error as Error).message);
    }
  }

  private async removeAll(): Promise<void> {
    const tags: string[] = [];
    for (const notice of this.toRemove) {
      notice.isShown = false;
      if (notice !== this.onBalloon) tags.push(notice.tag);
      else {
        this.onBalloon = undefined;
        await this.showBalloon('', '').catch(() => undefined);
      }
    }
    this.toRemove.clear();
    if (tags.length === 0) return;
    // Where a company limits PowerShell, there is none to remove.
    await runPowerShell(REMOVE, { appId: this.appId, group: GROUP, tags }).catch(() => undefined);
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

function plainToast({ title, body }: NotificationOptions): string {
  const texts = [title, body].map((text) => `<text>${escapeXml(text)}</text>`).join('');
  return `<toast><visual><binding template="ToastGeneric">${texts}</binding></visual></toast>`;
}
