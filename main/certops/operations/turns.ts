import { Lock } from '../../core/lock';

/** One certificate is in work at a time, whoever wants it: their windows would cover one another. */

const lock = new Lock();

/** What the user has seen to himself since the latest check began, by the unique ids of the notices about it. */
const settled = new Set<string>();

/** For a step of the user's. It waits for the certificate in work, not for all that a check still has to do. */
export function takeTurn<T>(work: () => Promise<T>): Promise<T> {
  return lock.acquire('CertInWork', work);
}

/** For what the program does by itself. Throws when the user was faster. */
export function takeAutomaticTurn<T>(uniqueId: string, work: () => Promise<T>): Promise<T> {
  return lock.acquire('AutoCertOpsLock', () =>
    takeTurn(async () => {
      if (settled.has(uniqueId)) throw new Error('The user has seen to it himself');
      return work();
    }),
  );
}

export function settle(uniqueId: string): void {
  settled.add(uniqueId);
}

/** From here on the check knows what the user has done before. */
export function beginCheck(): void {
  settled.clear();
}
