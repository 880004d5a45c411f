import type { BaseToken } from '../../token/base-token';
import { requireLogin } from '../../token/ops/locked-work';
import { holdLogin } from '../../token/ops/login';

/**
 * Asks for the PIN first, and keeps the login until the work has ended: who refuses it then hasn't got a certificate yet
 * that he could lose.
 */
export function stayLoggedIn<T>(token: BaseToken, work: () => Promise<T>): Promise<T> {
  return holdLogin(token, async () => {
    await token.withLock(() => requireLogin(token, 'import'));
    return work();
  });
}
