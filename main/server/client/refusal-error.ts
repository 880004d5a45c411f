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

/** Whoever stands before the web service has given up waiting for it. */
const GATEWAY_FAILURES = ['502', '503', '504'];

/** Whether the web service itself has said no. After any other error it may be at work still. */
export const isRefusal = (error: unknown): error is RefusalError =>
  error instanceof RefusalError && !GATEWAY_FAILURES.includes(error.status);
