import type { CommandName, CommandParameter, ReplyMembers } from '../../../common/commands';
import { isRecord } from '../../../common/is-record';
import type { Result } from '../../../common/result';
import type { Unchecked } from '../../../common/unchecked';
import { t } from '../../locales';

/**
 * Runs one command. It gets the parameter as its caller sent it, and answers exactly the members that its reply has
 * beside the command's name. What it throws reaches the caller of `APIHandler.handle`.
 */
export type Handler<Name extends CommandName> = (parameter: unknown) => Promise<Result & ReplyMembers<Name>>;

/** One for each of these commands. */
export type Handlers<Names extends CommandName> = { [Name in Names]: Handler<Name> };

/** What is in it comes from outside: `text` and the others here check it. */
export type Parameter<Name extends CommandName> = Unchecked<NonNullable<CommandParameter<Name>>>;

/** A refusal needs no members. */
type Outcome<Members> = (Result & Members) | { success: false; error: string };

export const invalidRequest = () => t('error.api.invalid-request');

/**
 * A command that does nothing without a parameter record. `empty` are the reply's own members as they stand until
 * success.
 */
export function withRecord<Name extends CommandName>(
  empty: ReplyMembers<Name>,
  work: (parameter: Parameter<Name>) => Promise<Outcome<ReplyMembers<Name>>>,
  refusal = invalidRequest,
): Handler<Name> {
  return async (parameter) =>
    isRecord(parameter)
      ? answer(empty, await work(parameter))
      : { success: false, error: refusal(), ...empty };
}

/** A command that throws without a parameter record. */
export function requireRecord<Name extends CommandName>(
  empty: ReplyMembers<Name>,
  work: (parameter: Parameter<Name>) => Promise<Outcome<ReplyMembers<Name>>>,
): Handler<Name> {
  return async (parameter) => answer(empty, await work(record(parameter)));
}

/** Takes only what belongs into the reply. */
function answer<Members extends object>(empty: Members, result: Outcome<Members>): Result & Members {
  if (!result.success) return { success: false, error: result.error, ...empty };
  const names = Object.keys(empty) as (keyof Members)[];
  const members = Object.fromEntries(names.map((name) => [name, result[name] ?? empty[name]]));
  return { success: true, error: '', ...(members as Members) };
}

export function record(parameter: unknown): Record<string, unknown> {
  if (!isRecord(parameter)) throw new Error(invalidRequest());
  return parameter;
}

/** Nothing for an absent member. */
export function optional<T>(member: unknown, read: (member: unknown) => T): T | undefined {
  return member === undefined || member === null ? undefined : read(member);
}

/** Empty when absent. */
export function text(member: unknown): string {
  const value = member ?? '';
  if (typeof value !== 'string') throw new Error(invalidRequest());
  return value;
}

/** Empty when absent, or when a client says that it wants none. */
export function texts(member: unknown): string[] {
  const value = member || [];
  if (!Array.isArray(value)) throw new Error(invalidRequest());
  return value.map(text);
}
