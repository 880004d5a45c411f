import { ConfigManager } from '../core/config/config-manager';
import { Service } from '../core/service';

/** A row in the list of services. The logging itself needs no service. */
export class LogMgmtService extends Service {
  private static instance: LogMgmtService | undefined;

  static override getInstance(): LogMgmtService {
    LogMgmtService.instance ??= new LogMgmtService(
      ConfigManager.getInstance().getServiceConfig('LogMgmtService'),
    );
    return LogMgmtService.instance;
  }
}
