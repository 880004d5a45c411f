import { ConfigManager } from './config/config-manager';

const DEFAULT_SEC = 300;

/** How long a failed check waits for its next try. Without a usable setting it would end, or run without pause. */
export function getRetryIntervalSec(): number {
  const { netErrRetryIntrvlSec } = ConfigManager.getInstance().getConfig().setting.job;
  return netErrRetryIntrvlSec > 0 ? netErrRetryIntrvlSec : DEFAULT_SEC;
}
