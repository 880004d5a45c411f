/*
 * Hands the command that a window names to the local API handler and sends back its outcome as
 * JSON text, so a command that fails there still gives a successful reply.
 */
import { Misc } from '../../core/misc';
import { APIHandler } from '../../localapi/api-handler';
import { IPCCmd, type IPCReply } from './request';

/** Runs a command of the local API's set. Its own outcome stands inside `result`. */
export class IPCHandleCommand extends IPCCmd {
  async execute(): Promise<IPCReply> {
    const { parameter } = this.ipcMsg;
    if (parameter?.type !== 'Command') return this.failed();
    // Text that is no JSON throws here, outside the catch below, so the request rejects instead of
    // getting a failed reply.
    const { command, parameter: argument } = JSON.parse(String(parameter.command));
    const result = await APIHandler.getInstance()
      .handle(String(command), argument)
      .catch((error: unknown) => ({ success: false, error: Misc.getErrMsg(error) }));
    return this.done({ type: 'Command', success: true, error: '', result: JSON.stringify(result) });
  }
}
