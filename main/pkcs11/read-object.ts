import type { Session } from '../../platform/cryptoki/session';
import { Logger } from '../core/logger';

const log = Logger.getLogger('KeyStorage');

/**
 * Nothing for an object that can't be read or used. Reading changes nothing, so what fails is tried once more. Throws
 * when the token itself doesn't answer: that an object wasn't seen must not count as its absence.
 */
export function readObject<T>(session: Session, read: () => T): T | undefined {
  try {
    return read();
  } catch {
    // Once more.
  }
  try {
    return read();
  } catch (error) {
    session.getInfo();
    log.error(`readObject():Caught Exception: ${error}`);
    return undefined;
  }
}
