import { COMMAND_PATH, type CommandName } from '../../../common/commands';
import type { Result } from '../../../common/result';
import { accountCommands } from './accounts';
import { actionCommands } from './actions';
import { certificateCommands } from './certificates';
import type { Handlers } from './command';
import { computerCommands } from './computer';
import { profileCommands } from './profiles';
import { programCommands } from './program';
import { scriptCommands } from './scripts';
import { tokenCommands } from './tokens';

/** The windows ask for it, but it is no command: they get "Unknown Command". */
type NoCommand = 'clientPolicy';

const handlers: Handlers<Exclude<CommandName, NoCommand>> & { [Name in NoCommand]?: never } = {
  ...tokenCommands,
  ...certificateCommands,
  ...accountCommands,
  ...profileCommands,
  ...scriptCommands,
  ...actionCommands,
  ...programCommands,
  ...computerCommands,
};

/** Every command that windows and clients of the local API can run. */
export const commands: ReadonlyMap<string, (parameter: unknown) => Promise<Result>> = new Map(
  Object.entries(handlers).map(([name, run]) => [COMMAND_PATH + name, run]),
);
