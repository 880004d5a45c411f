import { ConfigManager } from '../../core/config/config-manager';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { once } from '../../core/once';
import { Service } from '../../core/service';
import { LocalInfoManager } from './local-info-manager';

const log = Logger.getLogger('LocalInfoService');

export interface LocalInfoResult {
  success: boolean;
  error: string;
  /** Empty on failure. */
  info: string;
}

/** What only this computer can tell of the user's account. */
export class LocalInfoService extends Service {
  static override readonly getInstance = once(
    () => new LocalInfoService(ConfigManager.getInstance().getServiceConfig('LocalInfoService')),
  );

  /** Never throws. */
  async getInfo(localInfoType: string): Promise<LocalInfoResult> {
    let result: LocalInfoResult;
    try {
      const info = await LocalInfoManager.getInstance().getInfo(localInfoType);
      result = { success: true, error: '', info };
    } catch (error) {
      result = { success: false, error: Misc.getErrMsg(error), info: '' };
    }
    log.info(`getInfo():${localInfoType}=${JSON.stringify(result)}`);
    return result;
  }
}
