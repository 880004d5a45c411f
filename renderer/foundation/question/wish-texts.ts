import type { Wish } from '../../../common/question';

export const WISH_TEXTS: Record<Wish, string> = {
  'export-key': 'question.wish.export-key',
  'delete-cert': 'question.wish.delete-cert',
  'replace-key': 'question.wish.replace-key',
  'reset-token': 'question.wish.reset-token',
  'init-token': 'question.wish.init-token',
  'restore-token': 'question.wish.restore-token',
  'sign-out': 'question.wish.sign-out',
  'sign-in': 'question.wish.sign-in',
  'run-script': 'question.wish.run-script',
  'run-action': 'question.wish.run-action',
  'register-token': 'question.wish.register-token',
  'read-proxy-password': 'question.wish.read-proxy-password',
  'trust-authority': 'question.wish.trust-authority',
};
