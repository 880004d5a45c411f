import type { BaseToken } from '../../token/base-token';
import { requireLogin } from '../../token/ops/locked-work';

/**
 * Asks for the PIN first, and keeps the login until the work has ended: who refuses it then hasn't got a certificate yet
 * that he could lose.
 */
export async function stayLoggedIn<T>(token: BaseToken, work: () => Promise<T>): Promise<T> {
  token.loginHolders += 1;
  try {
    await token.withLock(() => requireLogin(token, 'import'));
    return await work();
  } finally {
    token.loginHolders -= 1;
  }
}
