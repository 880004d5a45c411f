import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { AppContext } from '../../shell/app-context';
import { ServiceManager } from '../service-manager';
import type { Command } from './command';

const log = Logger.getLogger('APIHandler');

export const handleHello: Command = async () => ({
  success: true,
  error: '',
  version: AppContext.getInstance().version,
});

export const handleService: Command = async () => ({
  success: true,
  error: '',
  services: ServiceManager.getInstance().getAll(),
});

/** The page that is loaded anew may be the one that asks, so the answer doesn't wait for it. */
export const handleReload: Command = async () => {
  AppContext.getInstance()
    .reloadDashboard()
    .catch((error) => log.error(`handleReload():${Misc.getErrMsg(error)}`));
  return { success: true, error: '' };
};
