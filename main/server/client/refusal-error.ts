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

const TOO_MANY_CALLS = '429';

/** Whoever stands before the web service lets no more calls through for now, or has given up waiting for it. */
const GATEWAY_FAILURES = [TOO_MANY_CALLS, '502', '503', '504'];

/** Whether the web service itself has said no. After any other error it may be at work still. */
export const isRefusal = (error: unknown): error is RefusalError =>
  error instanceof RefusalError && !GATEWAY_FAILURES.includes(error.status);

/** Whether a gateway that limits calls has kept this one from the web service. */
export const isHeldBack = (error: unknown): boolean =>
  error instanceof RefusalError && error.status === TOO_MANY_CALLS;
