import { JobManager } from './job-manager';
import { Service } from './service';

/** Starts the periodic jobs. They go on for the life of the process. */
export class JobMgmtService extends Service {
  protected async _start(): Promise<void> {
    JobManager.getInstance().executeAll();
  }

  protected async _update(): Promise<void> {}

  protected async _stop(): Promise<void> {}
}
