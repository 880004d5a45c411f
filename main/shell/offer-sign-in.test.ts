/*
 * Plays one story in which each step builds on the store that the step before has left.
 * Configuration and registrations are replaced, while the store and the translation of its notices
 * are real. The steps can't be reordered without changing what they expect.
 */
import { expect, it, vi } from 'vitest';
import type { Configuration, SignInConfig } from '../../common/configuration';
import type { DeviceSetting } from '../../common/device-setting';
import { registerActions } from '../automation/actions';
import '../automation/notices/notice-surface.fixture';
import { NotifyManager } from '../automation/notices/notify-manager';
import { ConfigManager } from '../core/config/config-manager';
import { startTranslator } from '../locales';
import { DeviceManager } from '../server/device/device-manager';
import { offerSignIn } from './offer-sign-in';

it('asks to sign in to the account of the administrator until somebody has, or until he names none', async () => {
  startTranslator('en');
  registerActions();
  // Taken before getConfig is replaced, so that each offer starts from the real configuration and
  // not from the entry of the last one.
  const config = ConfigManager.getInstance().getConfig();
  let registrations: Partial<DeviceSetting>[] = [];
  vi.spyOn(DeviceManager, 'getInstance').mockReturnValue({
    // Reads the variable at each call, so a later assignment to registrations takes effect without
    // a new mock.
    getAllDeviceSettings: async () => new Map(registrations.map((setting, index) => [index, setting])),
  } as never);
  const offer = async (entry: Partial<SignInConfig>) => {
    const named = { ...config, signIn: [entry] } as Configuration;
    vi.spyOn(ConfigManager.getInstance(), 'getConfig').mockReturnValue(named);
    await offerSignIn();
  };
  const store = NotifyManager.getInstance();
  const shown = async () =>
    (await store.getAll()).map((notice) => [notice.uniqueId, store.translate(notice).message]);

  const account = { hostUrl: 'https://a.example', accountId: 'a1' };
  await offer(account);
  const usual = expect.stringContaining('Sign in to start');
  // Has to wait, because offerSignIn returns before its notice is stored.
  await vi.waitFor(async () => expect(await shown()).toEqual([['SignInAction-a1', usual]]));
  await offer({ ...account, description: 'Use your badge.' });
  // The same unique id, so the new text replaces the notice instead of adding a second.
  await vi.waitFor(async () => expect(await shown()).toEqual([['SignInAction-a1', 'Use your badge.']]));

  await offer({ ...account, hostUrl: '' });
  expect(await shown()).toEqual([]);

  const authSetting = { extAcctId: 'a1' } as DeviceSetting['authSetting'];
  registrations = [{ valid: true, authSetting }];
  const notify = vi.spyOn(store, 'notify');
  await offer(account);
  expect(notify).not.toHaveBeenCalled();
  // A registration for the right account that is no longer valid doesn't count as signed in.
  registrations = [{ valid: false, authSetting }];
  await offer(account);
  await vi.waitFor(() => expect(notify).toHaveBeenCalledOnce());
});
