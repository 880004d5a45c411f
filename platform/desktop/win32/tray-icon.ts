import { withIcon } from './icon';
import { type Handle, Shell_NotifyIcon } from './system-calls';

const NIM_ADD = 0;
const NIM_MODIFY = 1;
const NIM_DELETE = 2;
const NIF_MESSAGE = 1;
const NIF_ICON = 2;
const NIF_TIP = 4;
const NIF_INFO = 0x10;
/** The notice has the icon of the tray. */
const NIIF_USER = 4;

/** NOTIFYICONDATAW: its size, and where its members lie. */
const SIZE = 976;
const MEMBERS = {
  window: 8,
  id: 16,
  flags: 20,
  message: 24,
  icon: 32,
  tip: 40,
  info: 304,
  infoTitle: 820,
  infoFlags: 948,
};
const LONGEST_TIP = 127;
const LONGEST_INFO = 255;
const LONGEST_INFO_TITLE = 63;

/** The icon in the tray. What happens to it arrives at the window as `message`. */
export class TrayIcon {
  private isShown = false;

  constructor(
    private readonly window: bigint,
    private readonly message: number,
  ) {}

  /** False while there is no taskbar. */
  show(imagePath: string, toolTip: string): boolean {
    return withIcon(imagePath, (icon) => {
      const data = this.describe(icon, toolTip);
      // A busy taskbar takes an icon and still says that it has not.
      this.isShown = Shell_NotifyIcon(NIM_MODIFY, data) || Shell_NotifyIcon(NIM_ADD, data);
      return this.isShown;
    });
  }

  /** False without an icon. Empty texts take the present notice away. */
  showBalloon(title: string, body: string): boolean {
    if (!this.isShown) return false;
    const data = this.describe(null, '');
    data.writeUInt32LE(NIF_INFO, MEMBERS.flags);
    // Without a text there is no notice.
    data.write((body || title).slice(0, LONGEST_INFO), MEMBERS.info, 'utf16le');
    data.write(title.slice(0, LONGEST_INFO_TITLE), MEMBERS.infoTitle, 'utf16le');
    data.writeUInt32LE(NIIF_USER, MEMBERS.infoFlags);
    return Shell_NotifyIcon(NIM_MODIFY, data);
  }

  remove(): void {
    if (this.isShown) Shell_NotifyIcon(NIM_DELETE, this.describe(null, ''));
    this.isShown = false;
  }

  private describe(icon: Handle, toolTip: string): Buffer {
    const data = Buffer.alloc(SIZE);
    data.writeUInt32LE(SIZE);
    data.writeBigUInt64LE(this.window, MEMBERS.window);
    data.writeUInt32LE(1, MEMBERS.id);
    data.writeUInt32LE(NIF_MESSAGE | NIF_ICON | NIF_TIP, MEMBERS.flags);
    data.writeUInt32LE(this.message, MEMBERS.message);
    data.writeBigUInt64LE(icon ?? 0n, MEMBERS.icon);
    data.write(toolTip.slice(0, LONGEST_TIP), MEMBERS.tip, 'utf16le');
    return data;
  }
}
