import type { Result } from '../../../common/result';
import type { SyncUserRequest } from '../../../common/web-service';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { t } from '../../locales';
import { HkwWebClient } from '../client/hkw-web-client';
import { deviceHooks } from './device-hooks';

const log = Logger.getLogger('DeviceManager');

export interface SyncUserParameters extends SyncUserRequest {
  hostUrl: string;
}

/** Reads the users' records anew if it was this user who has just signed in. */
export async function syncUser({ hostUrl, ...request }: SyncUserParameters): Promise<Result> {
  if (!request.userId) return { success: false, error: 'Undefined user id recived' };
  const answer = await new HkwWebClient(hostUrl).device.syncUser(request);
  if (!answer) return { success: false, error: t('error.no-backend-response') };
  if (!answer.result) return { success: false, error: t('error.sync-user-mismatch') };
  deviceHooks
    .refreshUsers()
    .catch((error) => log.error(`syncUser():The users were not read: ${Misc.getErrMsg(error)}`));
  return { success: true, error: '' };
}
