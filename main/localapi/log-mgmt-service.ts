import { ConfigManager } from '../core/config/config-manager';
import { once } from '../core/once';
import { Service } from '../core/service';

/** A row in the list of services. The logging itself needs no service. */
export class LogMgmtService extends Service {
  static override readonly getInstance = once(
    () => new LogMgmtService(ConfigManager.getInstance().getServiceConfig('LogMgmtService')),
  );
}
