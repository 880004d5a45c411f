/*
 * Checks what the local API answers about users and device registrations, before and after their
 * key store exists. The order of the steps matters: the first two requests must run before
 * startComputer, the later ones need the token it returns.
 */
import { beforeAll, expect, it, vi } from 'vitest';
import type { DeviceSetting } from '../../common/device-setting';
import { startComputer } from '../../testbed/harness/computer';
import { DeviceManager } from '../server/device/device-manager';
import { connectNoticeStore } from '../shell/connect-notices';
import { connectDeviceRegistrations } from '../shell/connect-registrations';
import { APIHandler } from './api-handler';

vi.stubEnv('NODE_ENV', 'development');
vi.stubEnv('HKW_PLATFORM', 'mac');

const run = (command: string) => APIHandler.getInstance().handle(`/api/v1/${command}`, undefined);

beforeAll(() => {
  connectNoticeStore();
  connectDeviceRegistrations();
});

it('tells of users and registrations once the key store for them is there', async () => {
  const isMissing = /^Failed to load Halvern Vaultline/;
  expect((await run('userInfo')).error).toMatch(isMissing);
  // userInfo puts the failure into its reply, while deviceSetting lets it through to the caller.
  await expect(run('deviceSetting')).rejects.toThrow(isMissing);

  const token = await startComputer();
  expect(await run('userInfo')).toMatchObject({ success: true, userInfos: [] });
  expect(await run('deviceSetting')).toMatchObject({ success: false, deviceSettings: [], tokenId: '' });

  // One minute ahead, so the certificate has not run out while the test uses it.
  const cert = { notAfter: new Date(Date.now() + 60_000).toUTCString() };
  const setting = { id: 'a', valid: true, cert } as DeviceSetting;
  await token.setDeviceSetting(setting);
  const reply = { success: true, deviceSettings: [setting], tokenId: token.id };
  expect(await run('deviceSetting')).toMatchObject(reply);

  // An ordinary error is wrapped in a sentence, unlike the missing key store above, whose text
  // arrives whole.
  vi.spyOn(DeviceManager.getInstance(), 'getAllUserInfos').mockRejectedValue(new Error('No network'));
  const failure = await APIHandler.getInstance().handle('/api/v1/userInfo', { forceRefresh: true });
  expect(failure).toMatchObject({ success: false, error: 'Cannot obtain UserInfo: "No network"' });
});
