/** The web service has answered, but hasn't done what it was asked for. */
export class RefusalError extends Error {
  constructor(
    message: string,
    /** Of HTTP, as text. */
    readonly status: string,
  ) {
    super(message);
  }

  /** Whoever stands before the web service has given up waiting for it. */
  get isOfGateway(): boolean {
    return /^50[234]$/.test(this.status);
  }
}
