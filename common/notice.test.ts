import { expect, it } from 'vitest';
import { NoticeType } from './enums';
import { Action, Notice } from './notice';

it('makes each notice a record of its own with the defaults', () => {
  const notice = Notice.create({ titleId: 'action.title.retry-job', messageId: 'action.msg.retry-job' });
  expect(JSON.parse(JSON.stringify(notice))).toEqual({
    id: notice.id,
    type: NoticeType.Notification,
    title: 'UNKNOWN',
    titleId: 'action.title.retry-job',
    message: '',
    messageId: 'action.msg.retry-job',
    os: false,
    silent: false,
    isRead: false,
    priority: 0,
    createdAt: notice.createdAt,
    updatedAt: notice.createdAt,
    cachedDate: expect.stringMatching(/^\d{4}-.*Z$/),
  });
  expect(Notice.create({}).id).not.toBe(notice.id);
});

it('revives a stored action with all its members', () => {
  const action = Object.assign(new Action(), { actionName: 'RetryJobAction', isRead: true });
  const revived = Notice.fromJSON(JSON.parse(JSON.stringify(action)));
  expect(revived).toMatchObject({
    id: action.id,
    isRead: true,
    actionName: 'RetryJobAction',
    actionParm: {},
  });
});
