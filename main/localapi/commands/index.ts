import { COMMAND_PATH, type CommandName } from '../../../common/commands';
import type { Result } from '../../../common/result';
import { accountCommands } from './accounts';
import { actionCommands } from './actions';
import { certificateCommands } from './certificates';
import type { Handlers } from './command';
import { profileCommands } from './profiles';
import { programCommands } from './program';
import { scriptCommands } from './scripts';
import { tokenCommands } from './tokens';

/** No part of the program runs these yet: they answer "Unknown Command". Whoever builds one takes its line out. */
type NotBuilt = 'clientPolicy' | 'proxy' | 'localInfo' | 'diagnostics/data' | 'diagnostics/archive';

const handlers: Handlers<Exclude<CommandName, NotBuilt>> & { [Name in NotBuilt]?: never } = {
  ...tokenCommands,
  ...certificateCommands,
  ...accountCommands,
  ...profileCommands,
  ...scriptCommands,
  ...actionCommands,
  ...programCommands,
};

/** Every command that windows and clients of the local API can run. */
export const commands: ReadonlyMap<string, (parameter: unknown) => Promise<Result>> = new Map(
  Object.entries(handlers).map(([name, run]) => [COMMAND_PATH + name, run]),
);
