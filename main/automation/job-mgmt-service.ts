/*
 * Registers the recurring work on tokens, notices, certificates and updates by name with the
 * shared job manager, then sets all of it going at once. What a job does is left to the manager
 * that owns the matter; only the reissue of the device certificate has a condition here.
 */
import { CertMgmtService } from '../certops/cert-mgmt-service';
import { ConfigManager } from '../core/config/config-manager';
import { once } from '../core/once';
import { Service } from '../core/service';
import { DeviceManager } from '../server/device/device-manager';
import { TokenManager } from '../token/token-manager';
import { JobManager } from './job-manager';
import { NotifyManager } from './notices/notify-manager';
import { UpdateService } from './updates/update-service';

/** Starts the periodic jobs. They go on for the life of the process. */
export class JobMgmtService extends Service {
  static override readonly getInstance = once(
    () => new JobMgmtService(ConfigManager.getInstance().getServiceConfig('JobMgmtService')),
  );

  protected override async _start(): Promise<void> {
    const jobs = JobManager.getInstance();
    // This method and the two below are passed without their object, so they must not rely on
    // being called on it.
    jobs.register('TokenPeriodic', TokenManager.getInstance().periodic);
    jobs.register('NotifyPeriodic', NotifyManager.getInstance().periodic);
    jobs.register('UnreadOsNotice', NotifyManager.getInstance().sendUnreadOsNotice);
    jobs.register('DeviceCertReissue', async () => {
      // As long as its key store is switched off, there is nothing to go by.
      if (!TokenManager.getInstance().getDeviceToken()) return false;
      return DeviceManager.getInstance().deviceCertReissue();
    });
    // The service is fetched when the job runs, not while it is being registered.
    jobs.register('EnrollCheck', () => CertMgmtService.getInstance().enrollCheck());
    jobs.register('RenewCheck', () => CertMgmtService.getInstance().renewCheck());
    jobs.register('AutoUpdateCheck', () => UpdateService.getInstance().autoUpdateCheck());
    jobs.executeAll();
  }
}
