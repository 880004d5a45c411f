import { JobMgmtService } from '../automation/job-mgmt-service';
import { PostScriptService } from '../automation/scripts/post-script-service';
import { UpdateService } from '../automation/updates/update-service';
import { CertMgmtService } from '../certops/cert-mgmt-service';
import { Lock } from '../core/lock';
import { Logger } from '../core/logger';
import { Misc } from '../core/misc';
import { once } from '../core/once';
import type { Service } from '../core/service';
import { AuthMgmtService } from '../server/sign-in/auth-mgmt-service';
import { TokenMgmtService } from '../token/token-mgmt-service';
import { DiagnosisService } from './diagnosis/diagnosis-service';
import { LocalInfoService } from './local-info/local-info-service';
import { LogMgmtService } from './log-mgmt-service';
import { registeredServices } from './registered-services';
import { APIService } from './server/api-service';

const log = Logger.getLogger('ServiceManager');

/** In this order they are listed, started and stopped. */
const SERVICES: readonly { getInstance(): Service }[] = [
  LogMgmtService,
  TokenMgmtService,
  CertMgmtService,
  APIService,
  DiagnosisService,
  PostScriptService,
  AuthMgmtService,
  UpdateService,
  JobMgmtService,
  LocalInfoService,
];

/** The program's services. Those that are switched off in the settings are only listed. */
export class ServiceManager {
  static readonly LOCK = 'ServiceManagerLock';
  static readonly getInstance = once(() => new ServiceManager());

  readonly services = registeredServices;
  readonly lock = new Lock();

  /** A service that doesn't start keeps no other from it. */
  start(): Promise<void> {
    return this.run('start', async () => {
      for (const service of SERVICES) this.add(service.getInstance());
      for (const service of this.getAll()) {
        if (!service.isEnable()) continue;
        log.info(`start():${service.getName()}`);
        await service.start().catch((error) => {
          log.error(`start():${service.getName()}:${Misc.getErrMsg(error)}`);
        });
      }
    });
  }

  stop(): Promise<void> {
    return this.run('stop', async () => {
      for (const service of this.getAll()) {
        log.info(`stop():${service.getName()}`);
        if (service.isEnable()) await service.stop();
      }
    });
  }

  add(service: Service): void {
    this.services.set(service.getName(), service);
  }

  getAll(): Service[] {
    return [...this.services.values()];
  }

  private async run(method: string, work: () => Promise<void>): Promise<void> {
    const start = performance.now();
    await this.lock.acquire(ServiceManager.LOCK, work);
    log.info(`${method}():elapsed = ${Math.round(performance.now() - start)}(ms)`);
  }
}
