import { isRecord } from '../../../common/is-record';
import type { Result } from '../../../common/result';
import { t } from '../../locales';

/**
 * One command. It gets the parameter as its caller sent it, and answers exactly the members that its reply has
 * beside the command's name. What it throws reaches the caller of `APIHandler.handle`.
 */
export type Command = (parameter: unknown) => Promise<Result>;

/** What is in it comes from outside: `text` and the others here check it. */
export type Parameter = Record<string, unknown>;

export const invalidRequest = () => t('error.api.invalid-request');

/**
 * A command that does nothing without a parameter record. `empty` are the reply's own members as they stand until
 * success.
 */
export function withRecord<Members extends object>(
  empty: Members,
  work: (parameter: Parameter) => Promise<Result & Partial<Members>>,
  refusal = invalidRequest,
): Command {
  return async (parameter) =>
    isRecord(parameter)
      ? answer(empty, await work(parameter))
      : { success: false, error: refusal(), ...empty };
}

/** Takes only what belongs into the reply. */
export function answer<Members extends object>(
  empty: Members,
  result: Result & Partial<Members>,
): Result & Members {
  if (!result.success) return { success: false, error: result.error, ...empty };
  const names = Object.keys(empty) as (keyof Members)[];
  const members = Object.fromEntries(names.map((name) => [name, result[name] ?? empty[name]]));
  return { success: true, error: '', ...(members as Members) };
}

export function record(parameter: unknown): Parameter {
  if (!isRecord(parameter)) throw new Error(invalidRequest());
  return parameter;
}

/** Empty when absent. */
export function text(member: unknown): string {
  const value = member ?? '';
  if (typeof value !== 'string') throw new Error(invalidRequest());
  return value;
}

/** Empty when absent. */
export function texts(member: unknown): string[] {
  const value = member ?? [];
  if (!Array.isArray(value)) throw new Error(invalidRequest());
  return value.map(text);
}
