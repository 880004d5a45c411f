import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { TokenManager } from '../../token/token-manager';
import { IPCCmd, type IPCReply } from './request';

const log = Logger.getLogger('IPCHandleKeyStoreCommand');

/** Switches a key store on or off. */
export class IPCHandleKeyStoreCommand extends IPCCmd {
  async execute(): Promise<IPCReply> {
    const { parameter } = this.ipcMsg;
    if (!parameter?.event) return this.failed('Invalid parameter');
    const { event, keyStoreId } = parameter;
    if (event !== 'EnableKeyStore' && event !== 'DisableKeyStore') return this.failed('Unsupported event');
    if (typeof keyStoreId !== 'string' || keyStoreId.trim() === '') {
      log.error(`execute():Invalid keyStoreId=${JSON.stringify(keyStoreId)}`);
      return this.failed('Invalid keyStoreId');
    }
    try {
      await TokenManager.getInstance().setKeyStoreState(keyStoreId, event === 'EnableKeyStore');
      return this.done();
    } catch (error) {
      return this.failed(Misc.getErrMsg(error));
    }
  }
}
