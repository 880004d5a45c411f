import { describe, expect, it, vi } from 'vitest';
import { notices } from '../../core/notices';
import {
  countKeys,
  foreignCertificate,
  idsOf,
  manager,
  posted,
  register,
  restart,
  token,
  turnClock,
  world,
} from './computer.fixture';
import { deviceHooks } from './device-hooks';

describe('An expired registration', () => {
  it('asks its user to sign in again, and tells the windows', async () => {
    const { id, userId } = await register('mara');
    const send = vi.spyOn(deviceHooks, 'sendToWindows').mockResolvedValue();
    vi.spyOn(deviceHooks, 'isDashboardOpen').mockReturnValue(true);
    vi.spyOn(deviceHooks, 'getCachedUser').mockResolvedValue({ name: 'Mara' } as never);
    turnClock(366);
    await expect(manager.getDeviceSetting()).rejects.toThrow('Your login session has expired');
    expect(posted).toEqual([
      expect.objectContaining({
        uniqueId: `ReauthenticateAction-${userId}`,
        actionParm: { deviceId: id },
        os: false,
      }),
    ]);
    await vi.waitFor(() =>
      expect(send.mock.lastCall?.[0].parameter).toMatchObject({ userName: 'Mara', deviceId: id }),
    );
    expect(await manager.getUsableDeviceSettings()).toEqual(new Map());
    expect((await manager.getDeviceSetting(id, true))?.id).toBe(id);
  });
});

it('withdraws the request to sign in again when only the clock was wrong', async () => {
  const { userId } = await register('mara');
  turnClock(366);
  await manager.getUsableDeviceSettings();
  expect(posted).toHaveLength(1);
  turnClock(-366);
  const withdraw = vi.spyOn(notices, 'removeUnique');
  expect((await manager.getUsableDeviceSettings()).size).toBe(1);
  expect(withdraw).toHaveBeenCalledWith(`ReauthenticateAction-${userId}`);
});

describe('The job that renews device certificates', () => {
  /** It runs so many minutes later. */
  const runAfter = (minutes: number) => {
    const now = performance.now() + minutes * 60_000;
    vi.spyOn(performance, 'now').mockReturnValue(now);
    return manager.deviceCertReissue();
  };

  it.each([
    { days: 29, isRenewed: true },
    { days: 31, isRenewed: false },
  ])('renews one that ends in $days days: $isRenewed', async ({ days, isRenewed }) => {
    world.state.settings.deviceCertDays = days;
    const { id } = await register('mara');
    expect(await manager.deviceCertReissue()).toBe(true);
    const [current, ...others] = idsOf(await manager.getUsableDeviceSettings());
    expect([current !== id, others]).toEqual([isRenewed, []]);
    expect(await manager.getUserInfo(current!)).toMatchObject({ name: 'Mara Lindqvist' });
  });

  it.each([
    {
      name: 'another certificate',
      answer: async () => ({ id: 'new', deviceCert: await foreignCertificate() }),
    },
    {
      name: 'the same registration',
      answer: async () => ({ id: [...(await manager.getAllDeviceSettings()).keys()][0] }),
    },
  ])('leaves the registration as it is when the web service answers with $name', async ({ answer }) => {
    world.state.settings.deviceCertDays = 29;
    await register('mara');
    const before = await manager.getAllDeviceSettings();
    const body = { certType: 'X509', deviceCert: 'x', ...(await answer()) };
    world.overrides = [{ path: '/api/v1/device/reissue', body }];
    await expect(manager.deviceCertReissue()).rejects.toThrow('Failed to reissue cert with error:');
    expect(await manager.getAllDeviceSettings()).toEqual(before);
  });

  it.each([
    { name: 'no connection', override: { isDown: true }, isAnswered: false },
    { name: 'a gateway’s time-out', override: { status: 504 }, isAnswered: false },
    { name: 'a refusal', override: { status: 403 }, isAnswered: true },
  ])(
    'tells $name from an answer, asks for every registration, and leaves no key behind',
    async ({ override, isAnswered }) => {
      world.state.settings.deviceCertDays = 29;
      await register('mara');
      await register('tomas');
      const keys = await countKeys();
      const path = '/api/v1/device/reissue';
      world.overrides = [{ path, ...override }];
      const calls = world.calls.length;
      const run = manager.deviceCertReissue();
      if (isAnswered) await expect(run).rejects.toThrow('Failed to reissue cert with error:');
      else expect(await run).toBe(false);
      expect(world.calls.slice(calls).filter((call) => call.path === path)).toHaveLength(2);
      expect(await countKeys()).toBe(keys);
    },
  );

  it.each([
    { name: 'can’t be reached', override: { path: '/api/v1', isDown: true } },
    { name: 'lies behind a gateway that refuses all', override: { path: '/api/v1', status: 403 } },
    { name: 'says that it is down', override: { path: '/api/v1/health', body: { status: 'DOWN' } } },
  ])('makes no key and comes back soon while the web service $name', async ({ override }) => {
    world.state.settings.deviceCertDays = 29;
    const { id } = await register('mara');
    world.overrides = [override];
    const generate = vi.spyOn(token, 'generate').mockClear();
    expect(await manager.deviceCertReissue()).toBe(false);
    expect(generate).not.toHaveBeenCalled();
    world.overrides = [];
    expect(await manager.deviceCertReissue()).toBe(true);
    expect(idsOf(await manager.getUsableDeviceSettings())).not.toContain(id);
  });

  it('makes one key an hour for a web service that fails, however often it runs', async () => {
    world.state.settings.deviceCertDays = 29;
    await register('mara');
    world.overrides = [{ path: '/api/v1/device/reissue', status: 504 }];
    const generate = vi.spyOn(token, 'generate').mockClear();
    for (const minutes of [0, 5, 10, 20, 40]) expect(await runAfter(minutes)).toBe(false);
    expect(generate).toHaveBeenCalledTimes(2);
  });

  it('reminds and asks nobody each hour because another web service gives no answer', async () => {
    world.state.settings.deviceCertDays = 10;
    await register('mara');
    world.state.settings.deviceCertDays = 35;
    await register('tomas');
    turnClock(11);
    const path = '/api/v1/device/reissue';
    const runWith = (override: object) => {
      world.overrides = [{ path, ...override }];
      return runAfter(61);
    };
    expect([await runWith({ isDown: true }), await runWith({ isDown: true })]).toEqual([false, false]);
    expect(posted.map(({ os }) => os)).toEqual([true, false]);
    await expect(runWith({ status: 403 })).rejects.toThrow('Failed to reissue cert with error:');
    const calls = world.calls.length;
    expect(await runWith({})).toBe(true);
    expect(world.calls.slice(calls)).toEqual([]);
  });
});

describe('Signing out', () => {
  it('ends the registration on both sides', async () => {
    const { id } = await register('mara');
    await manager.invalidateDeviceSetting(id, true, true);
    expect(world.state.devices.map(({ isValid }) => isValid)).toEqual([false]);
    expect(await manager.getUsableDeviceSettings()).toEqual(new Map());
    await expect(manager.invalidateDeviceSetting(id)).rejects.toThrow(
      `Failed to get DeviceSetting by id ${id}`,
    );
  });

  it.each([
    {
      name: 'is too old',
      override: { path: '/api/v1/health', body: { status: 'UP', version: '1.3.9' } },
      error: /1\.4\.0/,
    },
    {
      name: 'is down',
      override: { path: '/api/v1/health', body: { status: 'DOWN' } },
      error: /health check/,
    },
    { name: 'refuses', override: { path: '/api/v1/device/', status: 500 }, error: /status 500/ },
  ])('fails when the web service $name, and the user stays signed in', async ({ override, error }) => {
    const { id } = await register('mara');
    world.overrides = [override];
    await expect(manager.invalidateDeviceSetting(id, true, true)).rejects.toThrow(error);
    world.overrides = [];
    await restart();
    expect(await manager.getUserInfo(id)).toMatchObject({ name: 'Mara Lindqvist' });
  });

  it('fails when the end can’t be stored', async () => {
    const { id } = await register('mara');
    vi.spyOn(token, 'setDeviceSetting').mockResolvedValue({ success: false, error: 'The disk is full' });
    await expect(manager.invalidateDeviceSetting(id, true, true)).rejects.toThrow('The disk is full');
    expect(idsOf(await manager.getUsableDeviceSettings())).toEqual([id]);
    expect(world.state.devices[0]).toMatchObject({ isValid: true });
  });

  it('tells the web service nothing about an expired registration', async () => {
    const { id } = await register('mara');
    turnClock(366);
    const calls = world.calls.length;
    await manager.invalidateDeviceSetting(id, true, true);
    expect(world.calls).toHaveLength(calls);
    expect(await manager.getDeviceSettingById(id)).toBeUndefined();
  });

  it('shows that the web service has dropped the registration, and ends it here too', async () => {
    const { id } = await register('mara');
    world.state.devices[0]!.isValid = false;
    await expect(manager.invalidateDeviceSetting(id, true, true)).rejects.toThrow(/^Unauthorized/);
    await vi.waitFor(async () => expect(await manager.getDeviceSettingById(id)).toBeUndefined());
  });

  it('by the web service shows with the next call, and asks nothing more of the user', async () => {
    const { id, userId } = await register('mara');
    const removeActions = vi.spyOn(deviceHooks, 'removeActions');
    world.state.devices[0]!.isValid = false;
    await expect(manager.getUserInfo(id)).rejects.toThrow(/^Unauthorized/);
    await vi.waitFor(() => expect(removeActions.mock.calls).toEqual([[userId]]));
    expect(await manager.getDeviceSettingById(id)).toBeUndefined();
  });
});
