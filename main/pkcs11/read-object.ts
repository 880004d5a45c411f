import type { Session } from '../../platform/cryptoki/session';
import type { TokenObject } from '../../platform/cryptoki/token-object';
import { tryTwice } from '../../platform/cryptoki/try-twice';
import { Logger } from '../core/logger';
import { startSlices } from '../core/slices';

const log = Logger.getLogger('KeyStorage');

/**
 * Nothing for an object that can't be read or used. Throws when the token itself doesn't answer: that an object wasn't
 * seen must not count as its absence.
 */
export function readObject<T>(session: Session, read: () => T): T | undefined {
  try {
    return tryTwice(read);
  } catch (error) {
    session.getInfo();
    log.error(`readObject():Caught Exception: ${error}`);
    return undefined;
  }
}

/** `readObject` for many. */
export async function readObjects<T>(
  session: Session,
  objects: Iterable<TokenObject>,
  read: (object: TokenObject) => T,
): Promise<T[]> {
  const pause = startSlices();
  const found: T[] = [];
  for (const object of objects) {
    await pause();
    const each = readObject(session, () => read(object));
    if (each !== undefined) found.push(each);
  }
  return found;
}
