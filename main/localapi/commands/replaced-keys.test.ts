import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { UserType, YubiKeySlot } from '../../../common/enums';
import { createCryptoki } from '../../../companions/hvswkeystore';
import { configure, keyStore } from '../../../testbed/harness/key-stores';
import { loadToken, openModule, typePins } from '../../../testbed/harness/tokens';
import { type PluggedYubiKey, plugInYubiKey } from '../../../testbed/yubikey/plug-in';
import { goOn } from '../../core/caller';
import type { BaseToken } from '../../token/base-token';
import { tokenHooks } from '../../token/token-hooks';
import { TokenManager } from '../../token/token-manager';
import { findReplaced } from './replaced-keys';

/** Keys that a web page makes on a YubiKey, where the user is asked before one makes room for another. */

vi.mock(import('../../../platform/cryptoki/load'), async (original) =>
  (await import('../../../testbed/harness/load-from-sources')).loadFromSources(original),
);
vi.stubEnv('NODE_ENV', 'development');
vi.stubEnv('HKW_PLATFORM', 'mac');

const PIN = '123456';

let device: PluggedYubiKey;
let manager: TokenManager;
beforeEach(async () => {
  device = plugInYubiKey();
  manager = new TokenManager();
  configure(keyStore('YUBIKEY', device.library));
  await manager.start();
});
afterEach(() => manager.stop());

const token = () => manager.getToken('YUBIKEY-0');

const makeKey = (on: BaseToken, slot: YubiKeySlot) =>
  on.generate({
    format: 'PKCS10',
    keyType: 'ECDSA',
    keySize: '256',
    sigAlgo: 'ecdsaWithSHA256',
    extractable: false,
    options: { slot },
  });

/** Gives what stands in the way. */
async function makeByPage(slot: YubiKeySlot): Promise<string> {
  if (await findReplaced(token(), slot)) return 'a question';
  return (await goOn({ replaceable: '' }, () => makeKey(token(), slot))).error;
}

/** In the place for decryption. The device lets in one program at a time. */
async function makeByOtherProgram(): Promise<void> {
  const entry = { id: 'YUBIKEY', removable: true };
  const other = await loadToken(openModule(createCryptoki(device.library), entry), 0);
  await other.login(UserType.SO, PIN);
  expect(await makeKey(other, YubiKeySlot.KeyManagement)).toMatchObject({ error: '' });
  await other.logout();
}

it('takes one PIN for all keys, also of a user who has logged in before', async () => {
  await token().login(UserType.SO, PIN);
  const asked = typePins(PIN);
  const { Authentication, KeyManagement, CardAuthentication } = YubiKeySlot;
  for (const slot of [Authentication, KeyManagement, CardAuthentication]) {
    expect(await makeByPage(slot)).toBe('');
  }
  expect(asked.userTypes).toEqual([UserType.SO]);
});

it.each([
  {
    name: 'before he logged in',
    async act() {
      await makeByOtherProgram();
      await token().login(UserType.SO, PIN);
    },
  },
  ...[UserType.SO, UserType.USER].map((userType) => ({
    name: `after he had given no PIN for the page, and before he logged in as ${UserType[userType]}`,
    async act() {
      await token().login(UserType.SO, PIN);
      typePins();
      expect(await makeByPage(YubiKeySlot.Authentication)).toContain('canceled');
      await makeByOtherProgram();
      await token().login(userType, PIN);
    },
  })),
  {
    name: 'while the device was pulled out',
    async act() {
      typePins(PIN);
      expect(await makeByPage(YubiKeySlot.Authentication)).toBe('');
      device.ways.replug();
      await makeByOtherProgram();
    },
  },
  {
    name: 'while he typed his PIN for another key of the page',
    async act() {
      typePins(PIN);
      const { loginPinPad } = tokenHooks.pinPad;
      tokenHooks.pinPad.loginPinPad = async (...request) => {
        await makeByOtherProgram();
        return loginPinPad(...request);
      };
      expect(await makeByPage(YubiKeySlot.Authentication)).toBe('');
    },
  },
])('asks the user about a key that another program has made $name', async ({ act }) => {
  await act();
  expect(await makeByPage(YubiKeySlot.KeyManagement)).toBe('a question');
});
