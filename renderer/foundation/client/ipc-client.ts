import type { IPCInvoke } from '../ipc-context';
import { accountCalls } from './account-calls';
import { certificateCalls } from './certificate-calls';
import { CommandRunner } from './command-runner';
import { IPCException } from './ipc-exception';
import { profileCalls } from './profile-calls';
import { programCalls } from './program-calls';
import { tokenCalls } from './token-calls';

/** Runs the program's commands in the main process. A failed command throws an `IPCException`. */
export const IPCClient = {
  create(invoker: IPCInvoke | undefined) {
    if (!invoker) throw new IPCException('create', 'The given invoker is undefined');
    const commands = new CommandRunner(invoker);
    return {
      ...tokenCalls(commands),
      ...certificateCalls(commands),
      ...profileCalls(commands),
      ...accountCalls(commands),
      ...programCalls(commands),
    };
  },
};

export type IPCClient = ReturnType<typeof IPCClient.create>;
