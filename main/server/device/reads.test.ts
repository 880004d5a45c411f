/*
 * Reading records through the device manager is tested here against the running web service, with
 * one, two or no registrations. With two, a record that both users may see comes back once,
 * carrying the ids of both registrations. Where the service's own data can't show a case,
 * `world.overrides` replaces the answer for a path. The remaining tests settle what happens to
 * malformed profiles, inactive ones, missing records and failing registrations.
 */
import { expect, it } from 'vitest';
import type { ScriptInfo } from '../../../common/cert-profile';
import { ProfileStatus } from '../../../common/enums';
import { manager, register, world } from './computer.fixture';

it('reads what each user may see, and tells through which registrations', async () => {
  // Registered one after the other, so the order of `deviceIds` is fixed and can be compared
  // exactly.
  const [mara, tomas] = [await register('mara'), await register('tomas')];
  const deviceIds = [mara.id, tomas.id];
  const [account] = world.state.accounts;
  expect(await manager.getAllAccounts()).toEqual([{ ...account, deviceIds }]);
  expect(await manager.getAccount(account!.id)).toEqual({ ...account, deviceIds });
  // Naming a registration narrows the ids to that one, although both users see the account.
  expect(await manager.getAccount(account!.id, tomas.id)).toEqual({ ...account, deviceIds: [tomas.id] });

  // User records are not merged: each belongs to one registration and has a single `deviceId`.
  const users = await manager.getAllUserInfos();
  expect(users.map(({ name, deviceId }) => [name, deviceId])).toEqual([
    ['Mara Lindqvist', mara.id],
    ['Tomas Okafor', tomas.id],
  ]);

  const offered = new Map((await manager.getAllCertProfiles()).map((each) => [each.name, each.deviceIds]));
  const active = world.state.profiles.filter(({ status }) => status === ProfileStatus.ACTIVE);
  // Both sides are sorted, since the order of the profiles is not part of what is tested.
  expect([...offered.keys()].toSorted()).toEqual(active.map(({ name }) => name).toSorted());
  // Only one of the two users is offered the elliptic curve profile, so its ids show that merging
  // keeps track of who sees what.
  expect([offered.get('Sign-in'), offered.get('Elliptic curve')]).toEqual([deviceIds, [tomas.id]]);
});

it('parses the options of scripts, but for one registration leaves them as they come', async () => {
  const { id: deviceId } = await register('mara');
  const profile = world.state.profiles.find(({ name }) => name === 'Sign-in')!;
  // The three forms that options can take: JSON text, which has to be parsed, an object, which
  // must pass unchanged, and none at all.
  const scripts = ['{"a":1}', { b: 2 }, undefined].map((options) => ({ name: 'x', options }));
  const policy = { ...profile.policy, scriptData: scripts as ScriptInfo[] };
  // The single profile and the list have separate paths, and the test reads both.
  world.overrides = [
    { path: `/api/v1/cert-profile/${profile.id}`, body: { ...profile, policy } },
    { path: '/api/v1/cert-profile', body: [{ ...profile, policy }] },
  ];
  const optionsOf = ({ policy }: { policy: { scriptData?: ScriptInfo[] } }) =>
    policy.scriptData?.map(({ options }) => options);
  const parsed = [{ a: 1 }, { b: 2 }, undefined];
  expect(optionsOf(await manager.getCertProfile(profile.id))).toEqual(parsed);
  expect((await manager.getAllCertProfiles()).map(optionsOf)).toEqual([parsed]);
  // With a `deviceId` the text '{"a":1}' stays a text, so callers of this form must parse it
  // themselves.
  expect(optionsOf(await manager.getCertProfile(profile.id, deviceId))).toEqual([
    '{"a":1}',
    { b: 2 },
    undefined,
  ]);
});

it('leaves out a profile with a text in place of a list, which no window could show', async () => {
  await register('mara');
  const [sound, other] = world.state.profiles;
  const malformed = { ...other!, policy: { ...other!.policy, allowedKeyStores: 'HVSWKS' } };
  // The malformed profile comes first, which shows that it is skipped without losing the sound one
  // after it.
  world.overrides = [{ path: '/api/v1/cert-profile', body: [malformed, sound!] }];
  expect((await manager.getAllCertProfiles()).map(({ id }) => id)).toEqual([sound!.id]);
});

it('finds no profile that is not active', async () => {
  await register('mara');
  const { id } = world.state.profiles.find(({ name }) => name === 'Sign-in')!;
  // The service does answer here, yet a suspended profile ends in the same error as one that can't
  // be found.
  world.overrides = [{ path: `/api/v1/cert-profile/${id}`, body: { id, status: ProfileStatus.SUSPENDED } }];
  await expect(manager.getCertProfile(id)).rejects.toThrow(
    `getCertProfile():Failed to get certProfile from HKW-Web id ${id}`,
  );
});

// Having no registration is not an error for the lists, but a caller asking for a single record
// must be ready for a rejection.
it('gives empty lists, and no single record, to a computer without a registration', async () => {
  expect([
    await manager.getAllAccounts(),
    await manager.getAllCertProfiles(),
    await manager.getAllUserInfos(),
    await manager.getEnrollments(),
    await manager.getAllCerts(),
  ]).toEqual([[], [], [], [], []]);
  await expect(manager.getAccount('a')).rejects.toThrow(
    'getAccount():Failed to get account from HKW-Web id a',
  );
  await expect(manager.getCert('c')).rejects.toThrow(
    'getCert():Failed to get the Device certificate certHksId c',
  );
});

it('gives nothing at all when one of the registrations fails', async () => {
  const [, tomas] = [await register('mara'), await register('tomas')];
  // Only the second registration is refused. The first could still be read, but a partial list
  // would look complete, so the whole call has to reject.
  world.state.devices.find(({ id }) => id === tomas.id)!.isValid = false;
  await expect(manager.getAllAccounts()).rejects.toThrow(/^Unauthorized/);
});
