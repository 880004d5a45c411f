import { isRecord } from '../../../common/is-record';
import { ActionManager } from '../../automation/notices/action-manager';
import { t } from '../../locales';
import { type Command, text } from './command';

/** Runs the action of a notice, or lists them all. */
export const handleAction: Command = async (parameter) => {
  const manager = ActionManager.getInstance();
  const notFound = { success: false, error: t('error.notification.action.not-found') };
  const id = isRecord(parameter) ? text(parameter.id) : '';
  if (id !== '') return (await manager.get(id)) ? manager.execute(id) : notFound;
  const actions = await manager.getAll();
  return actions.length > 0 ? { success: true, error: '', actions } : notFound;
};
