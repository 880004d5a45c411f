import type { CommandParameter } from '../../../common/commands';
import type { DiagnosisInfo } from '../../../common/commands/program';
import { ConfigManager } from '../../core/config/config-manager';
import { once } from '../../core/once';
import { Service } from '../../core/service';
import { DiagnosisManager } from './diagnosis-manager';

/** What a support case needs to know of this computer. */
export class DiagnosisService extends Service {
  static override readonly getInstance = once(
    () => new DiagnosisService(ConfigManager.getInstance().getServiceConfig('DiagnosisService')),
  );

  /** Never throws: what can't be read says so in its place. */
  retrieveDiagnosticData(): Promise<DiagnosisInfo> {
    return this.lock.acquire(this.name, () => DiagnosisManager.getInstance().fetchDiagnosisInfo());
  }

  /** True once the whole archive is written. */
  createDiagnosticArchive(parameter: CommandParameter<'diagnostics/archive'>): Promise<boolean> {
    return this.lock.acquire(this.name, () => DiagnosisManager.getInstance().createZipArchive(parameter));
  }
}
