import type { Result } from '../result';
import type { AccountCommands } from './accounts';
import type { CertificateCommands } from './certificates';
import type { ProfileCommands } from './profiles';
import type { ProgramCommands } from './program';
import type { TokenCommands } from './tokens';

/** Every command that windows and clients of the local API can run, by the end of its path. */
interface Commands
  extends TokenCommands,
    CertificateCommands,
    ProfileCommands,
    AccountCommands,
    ProgramCommands {}

export type CommandName = keyof Commands;

export const COMMAND_PATH = '/api/v1/';

export type CommandParameter<Name extends CommandName> = Commands[Name]['parameter'];

/** What a reply has of its command alone. */
export type ReplyMembers<Name extends CommandName> = Omit<Commands[Name]['reply'], keyof Result>;

export type CommandReply<Name extends CommandName> = AnyReply & ReplyMembers<Name>;

/** What every reply has, also that to an unknown command. */
export interface AnyReply extends Result {
  /** As it was sent, with its path. */
  command: string;
}
