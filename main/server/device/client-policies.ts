/*
 * Client policies are read from the web service, and the PIN rules they hold for the software key
 * store are carried to the HVL token and the stored registration. Both readers pass through
 * `apply`, which calls `applyPINPolicy` for each device id of a policy. That works in two locked
 * changes: the first stores the rules and marks whether they differ from the token's, the second
 * stamps the date once the token has accepted them. The token's own `pinPolicy` is kept in step
 * with the stored one.
 */
import type { DeviceSetting } from '../../../common/device-setting';
import { KeyStoreIds } from '../../../common/enums';
import { Notice } from '../../../common/notice';
import type { ClientPolicyRecord } from '../../../common/web-service';
import { Logger } from '../../core/logger';
import { notices } from '../../core/notices';
import { KeyStorePolicy } from '../../pki/policies';
import { TokenManager } from '../../token/token-manager';
import type { DeviceManager } from './device-manager';
import { PINPolicy } from './pin-policy';
import { readMerged, readOne } from './reads/clients';
import { store } from './settings';

const log = Logger.getLogger('DeviceManager');

/** Reads a client policy and puts it into force, for each registration that has it. */
export async function getClientPolicy(
  manager: DeviceManager,
  id: string,
  deviceId?: string,
): Promise<ClientPolicyRecord> {
  const policy = await readOne(deviceId, (client) => client.clientPolicy.getClientPolicy(id));
  if (!policy) throw new Error(`getClientPolicy():Failed to get clientPolicy id ${id}`);
  await apply(manager, policy);
  return policy;
}

export async function getAllClientPolicies(manager: DeviceManager): Promise<ClientPolicyRecord[]> {
  const policies = await readMerged((client) => client.clientPolicy.getAllClientPolicies());
  // One after another: the first failure rejects the whole call, while policies applied before it
  // stay applied.
  for (const policy of policies) await apply(manager, policy);
  return policies;
}

async function apply(manager: DeviceManager, policy: ClientPolicyRecord): Promise<void> {
  // A policy without `deviceIds` is returned to the caller but applied to nothing.
  for (const deviceId of policy.deviceIds ?? []) await applyPINPolicy(manager, policy, deviceId);
}

/** Has the software key store enforce the PIN rules that the policy has for it. */
export async function applyPINPolicy(
  manager: DeviceManager,
  { keyStores = [] }: Partial<ClientPolicyRecord>,
  deviceId: string,
): Promise<void> {
  const token = TokenManager.getInstance().getHVLToken();
  if (!token) throw new Error('Failed to apply the pinpolicy, HVL token not avilable');
  const quality = await token.getPINQuality();
  token.pinQuality = quality;
  await change(manager, deviceId, (setting) => {
    for (const policy of keyStores.filter(({ name }) => name === KeyStoreIds.HVSWKS)) {
      const pinPolicy = PINPolicy.fromJSON(setting.pinPolicy);
      const { id, passwordPolicy } = policy;
      // Assigned over the stored policy, so an earlier `appliedDate` survives and can be tested
      // below. With a `minimumLength` of 6 on the token and a `minLength` of 8 in the policy, the
      // comparison fails and `needToApply` becomes true.
      Object.assign(pinPolicy, { id, enable: true, quality, passwordPolicy });
      pinPolicy.needToApply = !pinPolicy.compareQualityAndPolicy();
      setting.pinPolicy = token.pinPolicy = pinPolicy;
      token.keyStorePolicy = Object.assign(new KeyStorePolicy(), policy);
    }
  });
  // Equal rules alone are not enough: without an `appliedDate` the token is still asked to apply
  // them, so that the date gets stamped and the user is told.
  const isInForce = !token.pinPolicy?.needToApply && token.pinPolicy?.appliedDate;
  if (!token.pinPolicy || isInForce || !(await token.applyPINPolicy())) return;
  // The lock was free while the token worked, so the setting is read afresh instead of reusing the
  // one from the first change.
  await change(manager, deviceId, ({ pinPolicy }) => {
    if (!pinPolicy) log.warn('applyPINPolicy():Unable to get pinpolicy');
    else token.pinPolicy = Object.assign(pinPolicy, { appliedDate: new Date(), pinChanged: false });
  });
  const [titleId, messageId] = ['notice.title.pin-policy-applied', 'notice.msg.pin-policy-applied'] as const;
  notices.post(Notice.create({ titleId, messageId }));
}

/** Alone, so that a registration that ends meanwhile doesn't come back. */
async function change(
  manager: DeviceManager,
  deviceId: string,
  work: (setting: DeviceSetting) => void,
): Promise<void> {
  await manager.lock.acquire(manager.LOCKNAME, async () => {
    const setting = await manager.getDeviceSettingById(deviceId);
    if (!setting) {
      throw new Error(`Failed to apply the pinpolicy as device settings are not avilable for id ${deviceId}`);
    }
    // `work` must be synchronous, since a promise from it would not be awaited before the setting
    // is stored. If it throws, nothing is stored.
    work(setting);
    await store(setting);
  });
}
