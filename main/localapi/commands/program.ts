import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { program } from '../program';
import { registeredServices } from '../registered-services';
import type { Handlers } from './command';

const log = Logger.getLogger('APIHandler');

export const programCommands: Handlers<'hello' | 'service' | 'reload'> = {
  hello: async () => ({ success: true, error: '', version: program.version }),

  service: async () => ({
    success: true,
    error: '',
    services: [...registeredServices.values()].map((service) => service.toJSON()),
  }),

  /** The page that is loaded anew may be the one that asks, so the answer doesn't wait for it. */
  async reload() {
    program.reloadDashboard().catch((error) => log.error(`reload():${Misc.getErrMsg(error)}`));
    return { success: true, error: '' };
  },
};
