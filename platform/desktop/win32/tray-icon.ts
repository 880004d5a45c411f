import { withIcon } from './icon';
import { type Handle, Shell_NotifyIcon } from './system-calls';

const NIM_ADD = 0;
const NIM_MODIFY = 1;
const NIM_DELETE = 2;
const NIF_MESSAGE = 1;
const NIF_ICON = 2;
const NIF_TIP = 4;

/** NOTIFYICONDATAW: its size, and where its members lie. */
const SIZE = 976;
const MEMBERS = { window: 8, id: 16, flags: 20, message: 24, icon: 32, tip: 40 };
const LONGEST_TIP = 127;

/** The icon in the tray. What happens to it arrives at the window as `message`. */
export class TrayIcon {
  private latest: { imagePath: string; toolTip: string } | undefined;
  private isShown = false;

  constructor(
    private readonly window: bigint,
    private readonly message: number,
  ) {}

  /** False while there is no taskbar. */
  show(imagePath: string, toolTip: string): boolean {
    this.latest = { imagePath, toolTip };
    return withIcon(imagePath, (icon) => {
      const data = this.describe(icon, toolTip);
      this.isShown = Shell_NotifyIcon(this.isShown ? NIM_MODIFY : NIM_ADD, data);
      return this.isShown;
    });
  }

  /** A new taskbar knows nothing of the icons of the one before. */
  showAgain(): void {
    this.isShown = false;
    if (this.latest) this.show(this.latest.imagePath, this.latest.toolTip);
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
