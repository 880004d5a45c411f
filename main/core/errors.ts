/** The base of the program's own errors. */
export class AppException extends Error {}

/** A request failed because the connection failed. */
export class NetConnException extends AppException {
  constructor(
    message: string,
    /** The address that was requested. */
    readonly url: string,
    options?: ErrorOptions,
  ) {
    super(message, options);
  }
}

/** The program can't start: whoever started it shows `title` and the message, and exits with code 1. */
export class StartupError extends AppException {
  constructor(
    readonly title: string,
    message: string,
    options?: ErrorOptions,
  ) {
    super(message, options);
  }
}
