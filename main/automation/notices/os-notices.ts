import { NoticeType } from '../../../common/enums';
import { desktop } from '../../../platform/desktop';
import type { DesktopNotification } from '../../../platform/desktop/types';
import { toLogText } from '../../core/log-text';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { program } from '../../core/program';
import type { StoredNotice } from './notice-cache';
import { noticeSurface } from './notice-surface';
import { toastXml } from './toast';

const log = Logger.getLogger('NotifyManager');

interface Answers {
  action(noticeId: string): Promise<void>;
  click(noticeId: string): Promise<void>;
}

/** The notifications of the operating system that are on the screen, by the ids of their notices. */
export class OsNotices {
  private readonly shown = new Map<string, DesktopNotification>();

  constructor(private readonly answers: Answers) {}

  has(noticeId: string): boolean {
    return this.shown.has(noticeId);
  }

  /** `notice` is translated. */
  show(notice: StoredNotice): void {
    // A start goes on while the program ends, and nobody would close what comes then.
    if (program.isEnding) return;
    const { id, title, message, silent, actionTitle } = notice;
    const notification = desktop().createNotification({
      title,
      body: message,
      silent,
      action: notice.type === NoticeType.ActionRequired ? actionTitle : undefined,
      toastXml: Misc.isWin() ? toastXml(notice, noticeSurface.imageFolder) : undefined,
    });
    // Windows answers most notifications with addresses of the program's own scheme instead.
    notification.on('action', () => this.answers.action(id));
    notification.on('click', () => this.answers.click(id));
    notification.on('close', () => log.debug(`sendOsNotification():closed ${id}`));
    notification.on('failed', (reason) =>
      log.error(`sendOsNotification():${reason}, notice=${toLogText(notice)}`),
    );
    notification.show();
    if (notice.os) this.shown.set(id, notification);
  }

  showAgain(noticeId: string): void {
    this.shown.get(noticeId)?.show();
  }

  close(noticeId: string): void {
    this.shown.get(noticeId)?.close();
    this.shown.delete(noticeId);
  }

  closeAll(): void {
    for (const noticeId of [...this.shown.keys()]) this.close(noticeId);
  }
}
