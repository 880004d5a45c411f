import { IPCMessage } from '../../../common/ipc-message';
import type { Result } from '../../../common/result';
import type { WindowMessages } from '../../../common/window-message';
import { noticeSurface } from '../notices/notice-surface';

type Request = WindowMessages['ActionManager'];

/** Leaves the work of an action to the dashboard. */
export async function askDashboard(
  actionType: Request['actionType'],
  data: Request['data'],
): Promise<Result> {
  await noticeSurface.openDashboard();
  await noticeSurface.sendToWindows(IPCMessage.create('ActionManager', { type: 'Action', actionType, data }));
  return { success: true, error: '' };
}
