import { vi } from 'vitest';
import type { WindowMessage } from '../../../common/ipc-message';
import { connectNoticeSurface } from './notice-surface';

/** Stands for the shell in tests that look at what reaches the user. */
export const surface = {
  sendToWindows: vi.fn(async (_message: WindowMessage) => {}),
  openDashboard: vi.fn(async () => {}),
  updateTrayIcon: vi.fn(async () => {}),
  updateBadge: vi.fn(async () => {}),
  imageFolder: 'C:\\Users\\a & b#1\\win/',
  iconPath: 'icon.png',
  getPackagedVersion: async () => '2.0',
};
connectNoticeSurface(surface);
