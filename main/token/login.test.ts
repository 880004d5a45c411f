import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { UserType } from '../../common/enums';
import { CKF, CKR } from '../../platform/cryptoki/constants';
import { Pkcs11Error } from '../../platform/cryptoki/error';
import { Session } from '../../platform/cryptoki/session';
import type { Cryptoki } from '../../platform/cryptoki/types';
import {
  freeSlot,
  loadToken,
  makeToken,
  openModule,
  PIN,
  SO_PIN,
  softHsm,
  softwareLibrary,
  typePins,
} from '../../testbed/harness/tokens';
import type { BaseToken } from './base-token';
import { watchLog } from './log.fixture';
import { tokenHooks } from './token-hooks';

const USER_PIN_COUNT_LOW = 0x10000;
const WRONG_PIN = 'wrong-5678';
const NEW_PIN = 'newer-9012';
const succeeded = { success: true, error: '' };
const failed = (error: string) => ({ success: false, error });

/** What the library itself says, whatever the token object believes. */
const isLoggedIn = (token: BaseToken) => token.crypto!.session.state > 2;

const reloaded: string[] = [];
let updates = 0;
const { pinPad } = tokenHooks;
const lines = watchLog();

beforeEach(() => {
  tokenHooks.pinPad = pinPad;
  reloaded.length = 0;
  updates = 0;
  tokenHooks.reloadCertificates = async (hash) => {
    reloaded.push(hash);
  };
  tokenHooks.sendToWindows = async () => {
    updates++;
  };
});

afterEach(() => {
  const text = lines.join('\n');
  expect(text).not.toBe('');
  for (const pin of [PIN, SO_PIN, WRONG_PIN, NEW_PIN]) expect(text).not.toContain(pin);
});

describe.each([
  { name: 'the software key store', load: () => softwareLibrary() },
  { name: 'SoftHSM', load: softHsm },
])('On a token of $name', ({ load }) => {
  let token: BaseToken;

  beforeEach(async () => {
    token = await makeToken(load());
  });

  afterEach(() => token.module?.finalize());

  it('lets in the right PIN, and a second login only extends the session', async () => {
    const before = Date.now();
    expect(await token.login(UserType.USER, PIN)).toEqual(succeeded);
    expect([token.loginUser, isLoggedIn(token)]).toEqual([UserType.USER, true]);
    expect(token.loginSessionExpiration).toBeGreaterThanOrEqual(before + 300_000);
    expect(reloaded).toEqual([token.hash]);

    token.loginSessionExpiration = 1;
    expect(await token.login(UserType.USER, WRONG_PIN)).toEqual(failed('Token is already logged in.'));
    expect(token.loginSessionExpiration).toBeGreaterThanOrEqual(before + 300_000);
    expect(await token.verifyPIN(PIN)).toBe(false);
  });

  it('throws for a wrong PIN, and nobody is logged in', async () => {
    await expect(token.login(UserType.USER, WRONG_PIN)).rejects.toThrow('CKR_PIN_INCORRECT');
    expect(await token.verifyPIN(WRONG_PIN)).toBe(false);
    expect([token.loginUser, token.loginSessionExpiration, isLoggedIn(token)]).toEqual([3, 0, false]);
    expect(reloaded).toEqual([]);
    expect(await token.verifyPIN(PIN)).toBe(true);
  });

  it('lets no wrong PIN pass that comes together with the right one', async () => {
    const logins = [PIN, WRONG_PIN].map((pin) => token.login(UserType.USER, pin));
    expect(await Promise.all(logins)).toEqual([succeeded, failed('Token is already logged in.')]);
    await token.logout();
    const [wrong, right] = [WRONG_PIN, PIN].map((pin) => token.login(UserType.USER, pin));
    await expect(wrong).rejects.toThrow('CKR_PIN_INCORRECT');
    expect(await right).toEqual(succeeded);
  });

  it('refuses a wrong PIN although an earlier object of the token is still logged in', async () => {
    await token.login(UserType.USER, PIN);
    const later = await loadToken(token.module!, token.slot);
    expect(later.loginUser).toBe(UserType.UNKNOWN);
    await expect(later.login(UserType.USER, WRONG_PIN)).rejects.toThrow('CKR_PIN_INCORRECT');
    expect(isLoggedIn(later)).toBe(false);
  });

  it('ends the login with the object that is dropped, unless another one stands in for it', async () => {
    await token.login(UserType.USER, PIN);
    const unused = await loadToken(token.module!, token.slot);
    unused.release(true);
    expect(isLoggedIn(token)).toBe(true);

    const later = await loadToken(token.module!, token.slot);
    token.release();
    expect([isLoggedIn(later), token.loginUser]).toEqual([false, UserType.UNKNOWN]);
    expect(await token.login(UserType.USER, PIN)).toEqual(failed('crypto is not found'));
  });

  it('logs out once', async () => {
    await token.login(UserType.USER, PIN, false);
    expect(await token.logout(UserType.USER)).toEqual(succeeded);
    expect([token.loginUser, token.loginSessionExpiration, isLoggedIn(token)]).toEqual([3, 0, false]);
    expect([reloaded, updates]).toEqual([[token.hash], 1]);
    expect(await token.logout(UserType.USER)).toEqual(failed('No active login session.'));
  });

  it('changes the PIN in a login of its own and ends it', async () => {
    expect(await token.changePIN(WRONG_PIN, NEW_PIN, UserType.USER)).toEqual(
      failed('The specified PIN is not correct.'),
    );
    expect(updates).toBe(0);
    expect(await token.changePIN(PIN, NEW_PIN, UserType.USER)).toEqual(succeeded);
    expect([updates, token.loginUser, isLoggedIn(token)]).toEqual([1, UserType.UNKNOWN, false]);
    expect([await token.verifyPIN(PIN), await token.verifyPIN(NEW_PIN)]).toEqual([false, true]);
  });

  it('lists the private keys again when the new PIN is refused and the user stays logged in', async () => {
    await token.login(UserType.USER, PIN);
    const listedWithLogin: boolean[] = [];
    tokenHooks.reloadCertificates = async () => void listedWithLogin.push(isLoggedIn(token));
    const refusal = new Pkcs11Error(CKR.PIN_INVALID, 'C_SetPIN');
    vi.spyOn(token.crypto!.session, 'setPinAsync').mockRejectedValueOnce(refusal);
    expect(await token.changePIN(PIN, NEW_PIN, UserType.USER)).toEqual(
      failed('The specified PIN is invalid.'),
    );
    expect([token.loginUser, listedWithLogin.at(-1)]).toEqual([UserType.USER, true]);
  });

  it('lets the user in after a new administrator PIN was refused', async () => {
    const refusal = new Pkcs11Error(CKR.PIN_INVALID, 'C_SetPIN');
    vi.spyOn(token.crypto!.session, 'setPinAsync').mockRejectedValueOnce(refusal);
    expect((await token.changePIN(SO_PIN, NEW_PIN, UserType.SO)).success).toBe(false);
    expect(await token.login(UserType.USER, PIN)).toEqual(succeeded);
  });

  it('changes the administrator PIN of a logged-in administrator, who must know the old one', async () => {
    await token.login(UserType.SO, SO_PIN);
    expect((await token.changePIN(WRONG_PIN, NEW_PIN, UserType.SO)).success).toBe(false);
    expect(await token.changePIN(SO_PIN, NEW_PIN, UserType.SO)).toEqual(succeeded);
    await expect(token.login(UserType.SO, SO_PIN)).rejects.toThrow('CKR_PIN_INCORRECT');
    expect(await token.login(UserType.SO, NEW_PIN)).toEqual(succeeded);
  });

  it("changes the user's PIN although the administrator is logged in", async () => {
    await token.login(UserType.SO, SO_PIN);
    expect(await token.changePIN(PIN, NEW_PIN, UserType.USER)).toEqual(succeeded);
    expect([await token.verifyPIN(PIN), await token.verifyPIN(NEW_PIN)]).toEqual([false, true]);
  });

  it('resets both PINs only for the administrator, and every login ends', async () => {
    await token.login(UserType.USER, PIN);
    const reset = () => token.resetPIN(WRONG_PIN, NEW_PIN, 'Renamed');
    expect(await reset()).toEqual(failed('The specified PIN is not correct.'));
    vi.spyOn(token.crypto!.slot, 'initToken').mockRejectedValueOnce(
      new Pkcs11Error(CKR.PIN_LOCKED, 'C_InitToken'),
    );
    expect((await reset()).error).toMatch(/^The administrator PIN is locked\./);
    expect(token.loginUser).toBe(UserType.UNKNOWN);
    expect(await token.resetPIN(SO_PIN, NEW_PIN, 'Renamed')).toEqual(succeeded);
    expect(isLoggedIn(token)).toBe(false);
    expect([await token.verifyPIN(PIN), await token.verifyPIN(NEW_PIN)]).toEqual([false, true]);
    token.tokenInfo.update();
    expect(token.tokenInfo.label).toBe('Renamed');
  });

  it('has reset both PINs also when the last logout fails', async () => {
    const logout = vi.spyOn(Session.prototype, 'logout');
    const fail = () => {
      throw new Pkcs11Error(CKR.DEVICE_ERROR, 'C_Logout');
    };
    logout.mockImplementationOnce(fail).mockImplementationOnce(fail);
    expect(await token.resetPIN(SO_PIN, NEW_PIN, 'Renamed')).toEqual(succeeded);
    expect(logout).toHaveBeenCalledTimes(2);
    logout.mockRestore();
  });

  it('is logged out once its session is lost', async () => {
    await token.login(UserType.USER, PIN);
    token.crypto!.slot.closeAll();
    expect(await token.logout(UserType.USER)).toEqual(succeeded);
    expect(token.loginUser).toBe(UserType.UNKNOWN);
  });

  it('initialises a free slot', async () => {
    const module = token.module!;
    const free = await loadToken(module, freeSlot(module));
    expect(free.status).toBe('UNINITIALIZED');
    expect(await free.initToken(SO_PIN, PIN, 'New token')).toEqual(succeeded);
    expect(await free.login(UserType.USER, PIN)).toEqual(succeeded);
  });

  it('asks for a PIN when none is given, until it is right', async () => {
    const asked = typePins(WRONG_PIN, PIN);
    expect(await token.login(UserType.USER, '')).toEqual(succeeded);
    expect([asked.userTypes, isLoggedIn(token)]).toEqual([[UserType.USER], true]);
    expect(await token.loginByPinPad('sign')).toEqual(succeeded);
    expect(asked.userTypes).toHaveLength(1);
  });

  it('throws the text to show when the user gives up at the PIN window', async () => {
    typePins(WRONG_PIN);
    await expect(token.login(UserType.USER, '')).rejects.toBe('User canceled the login operation.');
    expect([token.loginUser, isLoggedIn(token)]).toEqual([UserType.UNKNOWN, false]);
  });

  it('lets the user in where the administrator is logged in', async () => {
    await token.login(UserType.SO, SO_PIN);
    typePins(PIN);
    expect(await token.loginByPinPad('sign')).toEqual(succeeded);
    expect([token.loginUser, isLoggedIn(token)]).toEqual([UserType.USER, true]);
  });
});

it('refuses the right PIN of a locked token', async () => {
  const token = await makeToken();
  const errors: string[] = [];
  for (let attempt = 0; attempt < 50 && !errors.at(-1)?.includes('LOCKED'); attempt++) {
    await token.login(UserType.USER, WRONG_PIN).catch((error) => errors.push(error.message));
  }
  await expect(token.login(UserType.USER, PIN)).rejects.toThrow('CKR_PIN_LOCKED');
  expect(await token.changePIN(PIN, NEW_PIN, UserType.USER)).toEqual(failed('The specified PIN is locked.'));
  expect(token.loginUser).toBe(UserType.UNKNOWN);
});

it('asks for the PIN that a token got after it was loaded', async () => {
  const lib: Cryptoki = Object.create(softwareLibrary());
  const getTokenInfo = lib.C_GetTokenInfo;
  const withoutPin = vi.spyOn(lib, 'C_GetTokenInfo').mockImplementation((slot) => {
    const info = getTokenInfo(slot);
    return { ...info, flags: info.flags & ~CKF.LOGIN_REQUIRED };
  });
  const token = await makeToken(lib);
  expect(await token.login(UserType.USER, WRONG_PIN)).toEqual(succeeded);
  await token.logout();

  withoutPin.mockRestore();
  token.tokenInfo.update();
  await expect(token.login(UserType.USER, WRONG_PIN)).rejects.toThrow('CKR_PIN_INCORRECT');
  expect(await token.login(UserType.USER, PIN)).toEqual(succeeded);
});

it('gives a new PIN to a token that lets nobody in before it has one', async () => {
  const lib: Cryptoki = Object.create(softwareLibrary());
  const token = await makeToken(lib);
  const expired = vi
    .spyOn(lib, 'C_LoginAsync')
    .mockRejectedValue(new Pkcs11Error(CKR.PIN_EXPIRED, 'C_Login'));
  expect(await token.changePIN(WRONG_PIN, NEW_PIN, UserType.USER)).toEqual(
    failed('The specified PIN is not correct.'),
  );
  // Without a login C_SetPIN would take this for the user's PIN.
  expect((await token.changePIN(PIN, NEW_PIN, UserType.SO)).success).toBe(false);
  expect(await token.changePIN(PIN, NEW_PIN, UserType.USER)).toEqual(succeeded);
  expired.mockRestore();
  expect(await token.login(UserType.USER, NEW_PIN)).toEqual(succeeded);
});

it('spends no try on an empty current PIN', async () => {
  const token = await makeToken();
  const asked = typePins(PIN);
  expect(await token.changePIN('', NEW_PIN, UserType.USER)).toEqual(
    failed('Current PIN validation failed for user'),
  );
  token.tokenInfo.update();
  expect([asked.userTypes, token.tokenInfo.flags & USER_PIN_COUNT_LOW]).toEqual([[], 0]);
});

it("doesn't take the PIN window's word for a login", async () => {
  const token = await makeToken();
  vi.spyOn(tokenHooks.pinPad, 'loginPinPad').mockResolvedValueOnce(false);
  await expect(token.loginByPinPad('sign')).rejects.toThrow('Failed to log on the token.');
});

it('stays logged in when the certificates cannot be listed after the login', async () => {
  const token = await makeToken();
  tokenHooks.reloadCertificates = async () => {
    throw new Error('no listing');
  };
  expect(await token.login(UserType.USER, PIN)).toEqual(succeeded);
  expect(token.loginUser).toBe(UserType.USER);
});

it('keeps a token logged in that was loaded so: no login could bring its keys back', async () => {
  const token = await makeToken(softwareLibrary(), { type: 'Platform', loginSessionValidity: 0 });
  token.loginUser = UserType.USER;
  expect(await token.login(UserType.USER, '')).toEqual(failed('Token is already logged in.'));
  expect(await token.logout(UserType.USER)).toEqual(failed('No active login session.'));
  expect([token.loginUser, token.loginSessionExpiration]).toEqual([UserType.USER, 0]);
  expect(await token.loginByPinPad('sign')).toEqual(succeeded);
});

it.each([
  { name: 'both', pins: ['123', '12'], error: 'Invalid Admin Pin Length 3' },
  { name: 'the user PIN', pins: [SO_PIN, '12'], error: 'Invalid User Pin Length 2' },
])('initialises nothing when $name too short', async ({ pins, error }) => {
  const module = openModule(softwareLibrary());
  const free = await loadToken(module, freeSlot(module));
  expect(await free.initToken(pins[0]!, pins[1]!, 'New')).toEqual(failed(error));
  expect(module.lib.C_GetTokenInfo(free.handle).label).toBe('');
});
