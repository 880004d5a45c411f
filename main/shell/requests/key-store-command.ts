/*
 * Turns the two events of a key store request into one call on the token manager, which differs
 * only in a flag. The id is checked before that call, and what is thrown on the way becomes the
 * error text of a failed reply.
 */
import { Logger } from '../../core/logger';
import { TokenManager } from '../../token/token-manager';
import { type Events, IPCCmd, type IPCReply } from './request';

const log = Logger.getLogger('IPCHandleKeyStoreCommand');

const EVENTS: Events<'KeyStoreCommand'> = {
  EnableKeyStore: ({ keyStoreId }) => setState(keyStoreId, true),
  DisableKeyStore: ({ keyStoreId }) => setState(keyStoreId, false),
};

/** Switches a key store on or off. */
export class IPCHandleKeyStoreCommand extends IPCCmd {
  async execute(): Promise<IPCReply> {
    const { parameter } = this.ipcMsg;
    if (!parameter?.event) return this.failed('Invalid parameter');
    const run = this.pick(EVENTS);
    return run ? this.attempt(() => run(parameter)) : this.failed('Unsupported event');
  }
}

async function setState(keyStoreId: unknown, enable: boolean): Promise<void> {
  // The sender's word may be of any type. A blank id such as ' ' is refused, while a good one is
  // passed on untrimmed.
  if (typeof keyStoreId !== 'string' || keyStoreId.trim() === '') {
    log.error(`execute():Invalid keyStoreId=${JSON.stringify(keyStoreId)}`);
    throw new Error('Invalid keyStoreId');
  }
  await TokenManager.getInstance().setKeyStoreState(keyStoreId, enable);
}
