import { type ActionType, NoticeType } from './enums';
import type { Result } from './result';
import type { TextKey } from './text-key';

/** Values for the placeholders of a translated text. */
export type TextParameters = Record<string, unknown>;

export interface NoticeParameters {
  titleId?: TextKey;
  titleParm?: TextParameters;
  messageId?: TextKey;
  messageParm?: TextParameters;
  type?: NoticeType;
  os?: boolean;
  silent?: boolean;
  uniqueId?: string;
  userId?: string;
}

/** A message for the user, kept until it is removed and shown in the dashboard. */
export class Notice {
  id: string = crypto.randomUUID();
  type = NoticeType.Notification;
  /** `title` and `message` are filled from their keys when the notice is shown. */
  title = 'UNKNOWN';
  titleId: TextKey | '' = '';
  titleParm?: TextParameters;
  message = '';
  messageId: TextKey | '' = '';
  messageParm?: TextParameters;
  /** Also shown as a notification of the operating system. */
  os = false;
  silent = false;
  isRead = false;
  priority = 0;
  /** Storing a notice removes every stored one with the same `uniqueId`. */
  uniqueId?: string;
  userId?: string;
  /** Milliseconds since the epoch. */
  createdAt = Date.now();
  updatedAt = this.createdAt;
  /** When the record was made or loaded; text after a journey as JSON. */
  cachedDate: Date | string = new Date();

  static create(parameters: NoticeParameters): Notice {
    const notice = new Notice();
    notice.titleId = parameters.titleId ?? '';
    notice.titleParm = parameters.titleParm;
    notice.messageId = parameters.messageId ?? '';
    notice.messageParm = parameters.messageParm;
    notice.type = parameters.type ?? NoticeType.Notification;
    notice.os = parameters.os ?? false;
    notice.silent = parameters.silent ?? false;
    notice.uniqueId = parameters.uniqueId;
    notice.userId = parameters.userId;
    return notice;
  }

  /** Members that `Notice` doesn't know stay on the record: a stored action is revived by them. */
  static fromJSON(record: object): Notice {
    return Object.assign(new Notice(), record);
  }
}

/** A notice that asks the user to do something. Concrete actions add `execute`. */
export class Action extends Notice {
  override type = NoticeType.ActionRequired;
  /** The kind of action; a stored action is revived by it. */
  actionName = 'UNKNOWN';
  actionParm: Record<string, unknown> = {};
  /** The label of the button that runs the action. */
  actionTitleId?: TextKey;
  actionTitleParm?: TextParameters;
  actionTitle?: string;
}

/** How an action has ended. */
export interface ActionResult extends Result {
  /** What it asked for comes once somebody has approved it. */
  isWaiting?: boolean;
}

/** The `uniqueId` of the action for one thing, such as a profile, certificate or job: it has one notice at most. */
export function uniqueActionId(name: ActionType, key: string): string {
  return `${name}-${key}`;
}
