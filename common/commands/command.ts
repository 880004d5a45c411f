/**
 * One entry of the command set: what the command takes, and what its reply has beside `success`, `command` and
 * `error`. In a failed reply these members are there too, but empty.
 */
export interface Command<Parameter = undefined, Reply = object> {
  /** `undefined` is part of it where the command works without one. */
  parameter: Parameter;
  reply: Reply;
}

/** What some commands take along beside their own options. */
export interface RequestOptions {
  /** Who asks. The local API sets it, and replaces what a client sends. */
  requestContext?: { requestor: 'system' | 'renderer' | 'browser'; language: string };
}
