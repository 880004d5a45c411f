/** A command failed, or didn't reach the main process. */
export class IPCException extends Error {
  override readonly name = 'IPCException';
  /** The text for the user, as the main process gave it; it can be empty. */
  readonly what: string;
  readonly time = new Date().toISOString();

  constructor(
    /** The method of the command client. */
    readonly where: string,
    what: string,
    readonly code: number | string = 1,
    options?: ErrorOptions,
  ) {
    super(what, options);
    this.what = what;
  }

  /** The main process refused the command. Otherwise its answer didn't come or couldn't be read. */
  get isRefusal(): boolean {
    return this.cause === undefined;
  }
}
