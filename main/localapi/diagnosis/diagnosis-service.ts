import type { CommandParameter } from '../../../common/commands';
import type { DiagnosisInfo } from '../../../common/commands/program';
import { ConfigManager } from '../../core/config/config-manager';
import { Service } from '../../core/service';
import { DiagnosisManager } from './diagnosis-manager';

/** What a support case needs to know of this computer. */
export class DiagnosisService extends Service {
  private static instance: DiagnosisService | undefined;

  static override getInstance(): DiagnosisService {
    DiagnosisService.instance ??= new DiagnosisService(
      ConfigManager.getInstance().getServiceConfig('DiagnosisService'),
    );
    return DiagnosisService.instance;
  }

  /** Never throws: what can't be read says so in its place. */
  retrieveDiagnosticData(): Promise<DiagnosisInfo> {
    return this.lock.acquire(this.name, () => DiagnosisManager.getInstance().fetchDiagnosisInfo());
  }

  /** True once the whole archive is written. */
  createDiagnosticArchive(parameter: CommandParameter<'diagnostics/archive'>): Promise<boolean> {
    return this.lock.acquire(this.name, () => DiagnosisManager.getInstance().createZipArchive(parameter));
  }
}
