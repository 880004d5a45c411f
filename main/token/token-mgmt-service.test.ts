/*
 * Takes the service from an empty registry through a login, one good and two failing refreshes and
 * a change of PIN, with a device from the testbed in place of a real one.
 */
import { expect, it, vi } from 'vitest';
import { UserType } from '../../common/enums';
import { configure, keyStore, makeDevice } from '../../testbed/harness/key-stores';
import { PIN } from '../../testbed/harness/tokens';
import { tokenHooks } from './token-hooks';
import { TokenManager } from './token-manager';
import { TokenMgmtService } from './token-mgmt-service';

// Vitest moves this call above the imports, so the harness has to be imported inside the factory.
vi.mock(import('../../platform/cryptoki/load'), async (original) =>
  (await import('../../testbed/harness/load-from-sources')).loadFromSources(original),
);

it('refreshes all tokens, the certificates and the windows, though nothing was plugged in', async () => {
  const service = TokenMgmtService.getInstance();
  expect(service.getTokens()).toEqual([]);
  expect(() => service.getToken('CARDS-0')).toThrow('No token found for CARDS-0');

  const cards = makeDevice('cards', ['Card']);
  cards.plug('Card');
  configure(keyStore('CARDS', cards.library));
  await TokenManager.getInstance().start();
  expect(await service.login('CARDS-0', UserType.USER, PIN)).toMatchObject({ success: true });
  expect(service.getTokens()).toMatchObject([{ id: 'CARDS-0', loginUser: UserType.USER }]);

  const done: unknown[] = [];
  tokenHooks.refreshCertificateService = async () => {
    done.push(service.getToken('CARDS-0').loginUser);
  };
  tokenHooks.sendToWindows = async (message) => {
    done.push(message);
  };
  expect(await service.refresh()).toEqual({ success: true, error: '' });
  const update = { type: 'Token', event: 'Update', tokens: [] };
  // The certificates are read between the two updates. By then the refresh has ended the login, so
  // the hook sees UNKNOWN instead of USER.
  expect(done).toEqual([update, UserType.UNKNOWN, update]);

  done.length = 0;
  vi.spyOn(service.getToken('CARDS-0'), 'open').mockRejectedValueOnce(new Error('no answer'));
  expect(await service.refresh()).toEqual({ success: false, error: 'no answer' });
  // These two come from the `finally` in `refresh`, which runs although the token didn't answer.
  expect(done).toHaveLength(2);

  tokenHooks.refreshCertificateService = () => Promise.reject(new Error('no certificates'));
  // The token answers again, since the mock rejects only once. So this error comes from the hook
  // alone.
  expect(await service.refresh()).toEqual({ success: false, error: 'no certificates' });

  expect(await service.changePIN('CARDS-0', PIN, 'newer-9012')).toMatchObject({ success: true });
  expect(await service.verifyPIN('CARDS-0', 'newer-9012')).toMatchObject({ success: true });
});
