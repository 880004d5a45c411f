import { describe, expect, it, vi } from 'vitest';
import type { DeviceRegistration } from '../../../common/web-service';
import { signInAs } from '../../../testbed/harness/computer';
import {
  foreignCertificate,
  idsOf,
  manager,
  register,
  restart,
  toBase64,
  token,
  turnClock,
  world,
} from './computer.fixture';

describe('A registration', () => {
  it.each(['PKCS7', 'X509'] as const)('with a certificate as %s opens the web service', async (certType) => {
    world.state.settings.certType = certType;
    const { id, ...setting } = await register('mara');
    await restart();
    expect(idsOf(await manager.getUsableDeviceSettings())).toEqual([id]);
    expect(await manager.getUserInfo(id)).toMatchObject({ name: 'Mara Lindqvist', deviceId: id });
    expect(setting).toMatchObject({ hostURL: world.address, clientAuthHost: 'localhost', valid: true });
    expect((await manager.getDeviceSettingByKeyId(setting.keyId))?.id).toBe(id);
  });

  it('leaves that of another user as it is', async () => {
    const [mara, tomas] = [await register('mara'), await register('tomas')];
    expect(idsOf(await manager.getUsableDeviceSettings())).toEqual([mara.id, tomas.id]);
    expect((await manager.getDeviceSetting())?.id).toBe(mara.id);
    expect((await manager.getDeviceSetting(tomas.id))?.id).toBe(tomas.id);
  });

  it('takes the place of those of the same user that have expired', async () => {
    world.state.settings.deviceCertDays = 10;
    const [mara, tomas] = [await register('mara'), await register('tomas')];
    world.state.settings.deviceCertDays = 365;
    turnClock(11);
    const fresh = await register('mara', tomas.id);
    const settings = [...(await manager.getAllDeviceSettings()).values()];
    expect(new Map(settings.map(({ id, valid }) => [id, valid]))).toEqual(
      new Map([
        [mara.id, false],
        [tomas.id, true],
        [fresh.id, true],
      ]),
    );
  });

  it('can bring back an earlier one, with the key that it had', async () => {
    world.state.settings.revivesDevices = true;
    const { id, keyId } = await register('mara');
    await manager.invalidateDeviceSetting(id, false, true);
    expect(await register('mara')).toMatchObject({ id, keyId });
    expect(await manager.getUserInfo(id)).toMatchObject({ name: 'Mara Lindqvist' });
  });

  it.each<[name: string, error: string | RegExp, answer: () => Promise<object>]>([
    [
      'a certificate for somebody else’s key',
      /another key/,
      async () => ({ certType: 'X509', deviceCert: await foreignCertificate() }),
    ],
    [
      'authorities alone',
      'No EndEntity Cert found',
      async () => ({ deviceCert: toBase64(await world.authorities.get('root')) }),
    ],
    ['no certificate', 'There is no cert in the response', async () => ({ deviceCert: undefined })],
    [
      'an unknown form',
      'PKCS7 or X509 is supported for certType',
      async () => ({ certType: 'PEM', deviceCert: 'x' }),
    ],
    ['no id', 'No response from HKW-Web create device API', async () => ({ id: undefined })],
  ])('changes nothing when the web service answers with %s', async (_, error, answer) => {
    const mara = await register('mara');
    const before = await manager.getAllDeviceSettings();
    const certs = await token.getDeviceCerts();
    const body: Partial<DeviceRegistration> = { id: 'new', certType: 'X509', userId: mara.userId };
    world.overrides = [{ path: '/api/v1/device', method: 'POST', body: { ...body, ...(await answer()) } }];
    const result = await manager.register({ ...signInAs(world, 'mara'), previousDeviceId: mara.id });
    expect(result).toEqual({ success: false, error: expect.stringMatching(error) });
    expect(await manager.getAllDeviceSettings()).toEqual(before);
    expect(await token.getDeviceCerts()).toEqual(certs);
  });

  it('that can’t be stored is no success, and leaves the former one', async () => {
    const { id } = await register('mara');
    vi.spyOn(token, 'setDeviceSetting').mockResolvedValue({ success: false, error: 'The disk is full' });
    const result = await manager.register({ ...signInAs(world, 'mara'), previousDeviceId: id });
    expect(result).toEqual({ success: false, error: 'The disk is full' });
    expect(idsOf(await manager.getUsableDeviceSettings())).toEqual([id]);
  });

  it('keeps nobody waiting who only reads, however long the web service takes', async () => {
    const { id } = await register('mara');
    const issueNow = world.authorities.issue.bind(world.authorities);
    vi.spyOn(world.authorities, 'issue').mockImplementation(async (...request) => {
      // Here the web service answers only when the reader has got its own answer.
      expect(idsOf(await manager.getUsableDeviceSettings())).toEqual([id]);
      return issueNow(...request);
    });
    await register('tomas');
  });
});
