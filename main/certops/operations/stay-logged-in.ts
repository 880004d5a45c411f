import type { BaseToken } from '../../token/base-token';
import { requireLogin } from '../../token/ops/locked-work';

/**
 * Asks for the PIN first, and keeps the login until the work has ended: who refuses it then hasn't got a certificate yet
 * that he could lose.
 */
export function stayLoggedIn<T>(token: BaseToken, work: () => Promise<T>): Promise<T> {
  // The login of a token doesn't run out while one of its locks is held.
  return token.lock.acquire('certificate operation', async () => {
    await token.withLock(() => requireLogin(token, 'import'));
    return work();
  });
}
