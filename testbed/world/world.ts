import type { Authorities } from './authority/authorities';
import type { SignIns } from './sign-ins';
import type { State } from './state';

/** What the services of the world share. */
export interface World {
  /** Where the plain calls go, without a slash at the end. */
  readonly address: string;
  readonly state: State;
  save(): void;
  readonly authorities: Authorities;
  readonly signIns: SignIns;
  /** The first that fits a call counts. */
  overrides: Override[];
  /** All calls so far, the oldest first. */
  readonly calls: LoggedCall[];
}

/** Makes the calls whose path begins with `path` go another way. */
export interface Override {
  path: string;
  method?: string;
  delayMs?: number;
  /** Closes the connection without an answer. */
  isDown?: boolean;
  /** Does what it is asked for, and then closes the connection without an answer. */
  isCut?: boolean;
  /** With `status`, `body` or both the call ends here; a text goes out as it is, anything else as JSON. */
  status?: number;
  body?: unknown;
}

/** One line of the log: no values, for some are secret. */
export interface LoggedCall {
  at: string;
  method: string;
  /** With the query, except where people sign in. */
  path: string;
  /** 0: the connection was closed without an answer. */
  status: number;
  /** Whether the caller has shown a certificate. */
  hasCertificate: boolean;
  /** The names of the body's members, in their order. */
  members: string[];
}
