/** The web service has answered, but hasn't done what it was asked for. */
export class RefusalError extends Error {
  constructor(
    message: string,
    /** Of HTTP, as text. */
    readonly status: string,
  ) {
    super(message);
  }
}
