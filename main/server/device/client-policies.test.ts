import { expect, it } from 'vitest';
import type { PasswordPolicyRecord } from '../../../common/token';
import { initializeToken, loadToken } from '../../../testbed/harness/tokens';
import { HVLToken } from '../../token/kinds/hvl-token';
import { PINQuality } from '../../token/kinds/pin-quality';
import { TokenManager } from '../../token/token-manager';
import { manager, posted, register, token, world } from './computer.fixture';
import { PINPolicy } from './pin-policy';

it('has the software key store enforce the rules of an account, once', async () => {
  const module = token.module!;
  const keyStore = (await loadToken(module, initializeToken(module, HVLToken.LABEL))) as HVLToken;
  TokenManager.getInstance().tokens.set(keyStore.id, keyStore);
  const { id } = await register('mara');
  const [{ id: policyId, keyStores }] = world.state.clientPolicies as [
    (typeof world.state.clientPolicies)[0],
  ];
  // The key store leaves a rule alone that the policy has as 0.
  const { history, validity } = await keyStore.getPINQuality();
  Object.assign(keyStores[0]!.passwordPolicy, { history, expiration: validity });

  for (let time = 1; time <= 2; time++) {
    expect(await manager.getAllClientPolicies()).toMatchObject([{ id: policyId, deviceIds: [id] }]);
    expect(await keyStore.getPINQuality()).toMatchObject({ version: 1, minimumLength: 8, format: 3 });
    expect(posted).toMatchObject([{ titleId: 'notice.title.pin-policy-applied' }]);
  }
  const { pinPolicy } = (await manager.getDeviceSettingById(id))!;
  expect(pinPolicy).toMatchObject({
    id: keyStores[0]!.id,
    needToApply: false,
    appliedDate: expect.any(String),
  });

  await manager.invalidateDeviceSetting(id);
  await expect(manager.applyPINPolicy({ id: policyId, keyStores }, id)).rejects.toThrow(`for id ${id}`);
  expect(await manager.getDeviceSettingById(id)).toBeUndefined();
  TokenManager.getInstance().tokens.clear();
});

const passwordPolicy: PasswordPolicyRecord = {
  id: 'a',
  minLength: 6,
  maxLength: 64,
  expiration: 90,
  characters: ['NUMBER', 'SYMBOL'],
  complexity: ['Maximum2RepeatingCharacters'],
  history: 3,
  lockout: 5,
  forceChange: false,
};

it.each([
  ...(['minLength', 'maxLength', 'expiration', 'history', 'lockout'] as const).map((name) => ({
    difference: { [name]: 7 },
    isEqual: false,
  })),
  { difference: { characters: ['NUMBER'] }, isEqual: false },
  { difference: { complexity: [] }, isEqual: false },
  { difference: { forceChange: true }, isEqual: true },
])(
  'compares the rules of key store and policy: $difference makes them equal: $isEqual',
  ({ difference, isEqual }) => {
    const quality = PINQuality.fromPolicy(passwordPolicy);
    const policy = PINPolicy.fromJSON({ quality, passwordPolicy: { ...passwordPolicy, ...difference } });
    expect(policy.compareQualityAndPolicy()).toBe(isEqual);
  },
);

it('takes any PIN as long as there is no policy', () => {
  const [none, policy] = [new PINPolicy(), PINPolicy.fromJSON({ passwordPolicy })];
  expect([none.validate(''), policy.validate('12345'), policy.validate('123456')]).toEqual([
    true,
    false,
    true,
  ]);
});
