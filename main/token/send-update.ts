/*
 * Broadcasts a token update with an empty token list and returns at once, because a failed send is
 * only logged.
 */
import { Logger } from '../core/logger';
import { Misc } from '../core/misc';
import { tokenHooks } from './token-hooks';

const log = Logger.getLogger('TokenManager');

/** Tells the windows that tokens changed. */
export function sendUpdate(): void {
  tokenHooks
    .sendToWindows({ type: 'Token', event: 'Update', tokens: [] })
    .catch((error) => log.error(`sendUpdate():${Misc.getErrMsg(error)}`));
}
