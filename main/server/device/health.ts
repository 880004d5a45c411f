/*
 * A registration's web service is asked for its health, and any answer other than 'UP' is logged
 * and turned into a translated error.
 */
import type { DeviceSetting } from '../../../common/device-setting';
import type { HealthRecord } from '../../../common/web-service';
import { toLogText } from '../../core/log-text';
import { Logger } from '../../core/logger';
import { t } from '../../locales';
import { HkwWebClient } from '../client/hkw-web-client';

const log = Logger.getLogger('DeviceManager');

/** Throws the text for the user unless the web service of the registration works. */
export async function hksHealthCheck(deviceId?: string, setting?: DeviceSetting): Promise<HealthRecord> {
  // Without a client the result is undefined and ends in the same error as a bad status. A
  // rejected request passes through as it is, unlogged.
  const health = await (await findClient(deviceId, setting))?.health.getHealth();
  if (health?.status === 'UP') return health;
  log.error(`hksHealthCheck():health = ${toLogText(health)}`);
  throw new Error(t('error.hkw-web.health-check'));
}

async function findClient(deviceId?: string, setting?: DeviceSetting): Promise<HkwWebClient | undefined> {
  // The id wins when both are given; an empty one counts as absent.
  if (deviceId) return HkwWebClient.fromDeviceId(deviceId);
  if (setting) return HkwWebClient.fromDeviceSetting(setting);
  throw new Error('hksHealthCheck():deviceId or deviceSetting is required');
}
