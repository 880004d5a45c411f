/*
 * Wires notices both ways: callers in the core post and remove them through the managers, and the
 * notice code reaches windows, tray icon, badge and dashboard through the context. The actions are
 * registered once both connections stand.
 */
import { registerActions } from '../automation/actions';
import { ActionFactory } from '../automation/actions/action-factory';
import { ActionManager } from '../automation/notices/action-manager';
import { connectNoticeSurface } from '../automation/notices/notice-surface';
import { NotifyManager } from '../automation/notices/notify-manager';
import { connectNotices } from '../core/notices';
import { AppContext } from './app-context';
import { IPCClient } from './ipc-client';

/** Gives everybody the store of notices, the notices a way to the user, and their actions a meaning. */
export function connectNoticeStore(): void {
  connectNotices({
    // `void` lets the caller go on without waiting for the notice to be delivered.
    post: (notice) => void ActionManager.getInstance().notify(notice),
    createAction: ActionFactory.create,
    removeUnique: (uniqueId) => NotifyManager.getInstance().removeUnique(uniqueId),
  });
  const context = AppContext.getInstance();
  connectNoticeSurface({
    sendToWindows: IPCClient.send,
    openDashboard: async () => {
      await context.openWaitFocusDashboard();
      // The dashboard can still be undefined after the wait. Throwing tells the caller so, instead
      // of letting it go on as if a window were there.
      if (!context.dashboard) throw new Error('The dashboard did not open');
    },
    updateTrayIcon: () => context.updateTrayIcon(),
    updateBadge: () => context.updateBadge(),
    imageFolder: context.trayIconPath,
    iconPath: context.aboutIconPath,
    getPackagedVersion: (component) => context.getPackagedVersion(component),
  });
  registerActions();
}
