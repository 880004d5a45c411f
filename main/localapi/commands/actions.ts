/*
 * Answers the action command: a given id runs that one action, no id lists them, and both ways
 * share one failure reply for when nothing is found.
 */
import { isRecord } from '../../../common/is-record';
import { ActionManager } from '../../automation/notices/action-manager';
import { t } from '../../locales';
import { type Handlers, type Parameter, text } from './command';

export const actionCommands: Handlers<'action'> = {
  /** Runs the action of a notice, or lists them all. */
  async action(parameter) {
    const manager = ActionManager.getInstance();
    const notFound = { success: false, error: t('error.notification.action.not-found') };
    const wanted: Parameter<'action'> = isRecord(parameter) ? parameter : {};
    // An empty id counts as none and leads to the list.
    const id = text(wanted.id);
    if (id !== '') return (await manager.get(id)) ? manager.execute(id) : notFound;
    const actions = await manager.getAll();
    return actions.length > 0 ? { success: true, error: '', actions } : notFound;
  },
};
