import { Logger } from '../../core/logger';
import { once } from '../../core/once';
import { APISession } from './api-session';

const log = Logger.getLogger('APISessionManager');

/** Any web page can open sessions without end. */
const MOST_SESSIONS = 10_000;

/** The sessions of all clients, the oldest first. */
export class APISessionManager {
  static readonly getInstance = once(() => new APISessionManager());

  readonly sessions = new Map<string, APISession>();

  create(): APISession {
    this.deleteExpiredSession();
    const [oldest] = this.sessions.keys();
    // Clients begin anew every few minutes anyway.
    if (oldest && this.sessions.size >= MOST_SESSIONS) this.sessions.delete(oldest);
    const session = new APISession();
    log.info(`create():Create session with ID = ${session.id}`);
    this.sessions.set(session.id, session);
    return session;
  }

  get(sessionId: string): APISession | undefined {
    this.deleteExpiredSession();
    return this.sessions.get(sessionId);
  }

  deleteExpiredSession(): void {
    for (const [id, session] of this.sessions) {
      if (!session.isExpired()) return;
      this.sessions.delete(id);
    }
  }
}
