import { ActionType } from '../../../common/enums';
import { type TextParameters, uniqueActionId } from '../../../common/notice';
import { ConfigManager } from '../../core/config/config-manager';
import { NetConnException } from '../../core/errors';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { notices } from '../../core/notices';
import { getRetryIntervalSec } from '../../core/retry-interval';
import { TokenManager } from '../../token/token-manager';

const log = Logger.getLogger('CertMgmtService');

/** A job that looks after the user's certificates. The user hears of failures only when they go on. */
export class PeriodicCheck {
  private failures = 0;

  constructor(
    private readonly jobName: 'EnrollCheck' | 'RenewCheck',
    private readonly check: () => Promise<void>,
  ) {}

  /**
   * Throws what the check throws: the job is then tried again soon. So it is after false, when the key store of the
   * registrations is switched off.
   */
  async run(): Promise<boolean> {
    if (!TokenManager.getInstance().getDeviceToken()) {
      log.warn(`${this.jobName}:Undefined device token, skipping check`);
      notices.removeUnique(this.noticeId);
      return false;
    }
    log.info(`${this.jobName}:Trigger check`);
    try {
      await this.check();
      this.failures = 0;
      return true;
    } catch (error) {
      log.error(`${this.jobName}:${Misc.getErrMsg(error)}`);
      this.failures += 1;
      this.report(error);
      throw error;
    }
  }

  private report(error: unknown): void {
    const config = ConfigManager.getInstance();
    const limit = config.getServiceConfig('CertMgmtService').setting.notifyAfterEnrollRenewRetryCount;
    log.info(`${this.jobName}:${this.failures} failures in a row, the user hears of ${limit}`);
    if (!limit || this.failures < limit) return;
    const action = notices.createAction(ActionType.RetryJobAction);
    const messageParm: TextParameters = { job: this.jobName, interval: getRetryIntervalSec() };
    if (error instanceof NetConnException) {
      action.messageId = 'action.msg.retry-job-nw-failed';
      messageParm.url = error.url;
    }
    const actionParm = { jobName: this.jobName };
    notices.post(Object.assign(action, { messageParm, actionParm, uniqueId: this.noticeId }));
  }

  private get noticeId(): string {
    return uniqueActionId(ActionType.RetryJobAction, this.jobName);
  }
}
