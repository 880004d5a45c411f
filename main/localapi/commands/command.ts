import type { Result } from '../../../common/result';

/**
 * One command. It gets the parameter as its caller sent it, and answers exactly the members that its reply has
 * beside the command's name. What it throws reaches the caller of `APIHandler.handle`.
 */
export type Command = (parameter: unknown) => Promise<Result>;
