import {
  COMMAND_PATH,
  type CommandName,
  type CommandParameter,
  type CommandReply,
} from '../../../common/commands';
import { IPCMessage } from '../../../common/ipc-message';
import type { IPCInvoke } from '../ipc-context';
import { Misc } from '../misc';
import { IPCException } from './ipc-exception';

/** Left out where the command works without one. */
type Sent<Name extends CommandName> =
  undefined extends CommandParameter<Name>
    ? [parameter?: CommandParameter<Name>]
    : [parameter: CommandParameter<Name>];

/** Has the main process run commands. `where` names the client's method in the log and in exceptions. */
export class CommandRunner {
  constructor(private readonly invoke: IPCInvoke) {}

  /** Throws when the command fails. */
  async run<Name extends CommandName>(
    where: string,
    command: Name,
    ...parameter: Sent<Name>
  ): Promise<CommandReply<Name>> {
    const reply = await this.exchange(where, command, ...parameter);
    if (reply.success) return reply;
    const { errorCode } = reply as { errorCode?: string };
    throw new IPCException(where, reply.error ?? '', errorCode || undefined);
  }

  /** Gives the reply of a failed command too. Parameters and replies can hold secrets: neither is ever logged. */
  async exchange<Name extends CommandName>(
    where: string,
    command: Name,
    ...parameter: Sent<Name>
  ): Promise<CommandReply<Name>> {
    console.debug(`IPCClient.${where}():ENTER`);
    try {
      // Several commands mean something else as soon as there is a parameter, so an absent one stays out.
      const text = JSON.stringify({ command: COMMAND_PATH + command, parameter: parameter[0] });
      const message = IPCMessage.create('Dashboard', { type: 'Command', command: text }, 'command');
      const reply = await this.invoke(message);
      if (!reply.success || !reply.data) throw new IPCException(where, reply.error ?? '');
      return JSON.parse(reply.data.result);
    } catch (error) {
      if (error instanceof IPCException) throw error;
      throw new IPCException(where, Misc.getErrMsg(error), undefined, { cause: error });
    } finally {
      console.debug(`IPCClient.${where}():LEAVE`);
    }
  }
}
