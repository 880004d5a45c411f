import type { AnyReply } from '../../common/commands';
import { toLogText } from '../core/log-text';
import { Logger } from '../core/logger';
import { once } from '../core/once';
import { commands } from './commands';

const log = Logger.getLogger('APIHandler');

/** Runs the commands that windows and clients of the local API send. */
export class APIHandler {
  static readonly getInstance = once(() => new APIHandler());

  /** Throws what the command throws: the caller makes a reply of it. */
  async handle(command: string, parameter?: unknown): Promise<AnyReply> {
    const run = commands.get(command);
    if (!run) {
      // A client can send megabytes, and lines of its own making.
      log.error(`process(): Unknown Command:${toLogText(command.slice(0, 100))}`);
      return { success: false, command, error: 'Unknown Command' };
    }
    log.debug(`handle():ENTER ${command}`);
    if (log.isSillyEnabled()) log.silly(`handle():parameter=${toLogText(parameter)}`);
    const { success, ...members } = await run(parameter ?? undefined);
    const reply = { success, command, ...members };
    if (log.isSillyEnabled()) log.silly(`handle():reply=${toLogText(reply)}`);
    log.debug(`handle():LEAVE ${command}`);
    return reply;
  }
}
