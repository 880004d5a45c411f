import { ActionType } from '../../../common/enums';
import { Action } from '../../../common/notice';
import type { Result } from '../../../common/result';
import { ConfigManager } from '../../core/config/config-manager';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { JobManager, toRetry } from '../job-manager';

const log = Logger.getLogger('RetryJobAction');

/** Runs a check that keeps failing at once. `actionParm` names it in `jobName`. */
export class RetryJobAction extends Action {
  override readonly titleId = 'action.title.retry-job';
  override readonly messageId = 'action.msg.retry-job';
  override readonly actionTitleId = 'action.actionTitle.retry-job';
  override actionName = ActionType.RetryJobAction;
  override uniqueId = ActionType.RetryJobAction;

  /** The run itself tells how it ends: a success withdraws the notice. */
  async execute(): Promise<Result> {
    const { jobName } = this.actionParm;
    const job = ConfigManager.getInstance()
      .getConfig()
      .jobs.find(({ name }) => name === jobName);
    if (!job) return { success: false, error: `Job not found in config = ${jobName}` };
    JobManager.getInstance()
      .executeNow(toRetry(job))
      .catch((error) => log.error(`execute():${Misc.getErrMsg(error)}`));
    return { success: true, error: '' };
  }
}
