import { mkdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { CommandParameter } from '../../../common/commands';
import type { DiagnosisInfo } from '../../../common/commands/program';
import { removeHeldFile, renameHeld } from '../../../platform/host/rename-held';
import { DIAG_DIR } from '../../core/context-utils';
import { Lock } from '../../core/lock';
import { Logger } from '../../core/logger';
import { Manager } from '../../core/manager';
import { Misc } from '../../core/misc';
import { once } from '../../core/once';
import { program } from '../program';
import { collectReport } from './report';
import { writeArchive } from './report-archive';
import { fetchDiagnosisInfo } from './summary';

const log = Logger.getLogger('DiagnosisManager');

/** Collects the summary for the dashboard, and the report that the user hands to support. */
export class DiagnosisManager extends Manager {
  static readonly getInstance = once(() => new DiagnosisManager());
  private readonly lock = new Lock();

  fetchDiagnosisInfo(): Promise<DiagnosisInfo> {
    return fetchDiagnosisInfo();
  }

  /** The last archive of a day replaces the earlier ones, once it is whole. */
  async createZipArchive({
    zippwd,
    issueDateTime = '',
  }: CommandParameter<'diagnostics/archive'>): Promise<true> {
    const startMs = performance.now();
    log.info(`createZipArchive():zippwd=${Misc.toMaskedString(zippwd)}, issueDateTime=${issueDateTime}`);
    await this.lock.acquire(this.name, async () => {
      await mkdir(DIAG_DIR, { recursive: true, mode: 0o700 });
      const file = join(DIAG_DIR, `HKW-V${program.version}-Report-${Misc.date('yyyyMMdd')}.zip`);
      const unfinished = `${file}.new`;
      try {
        await writeArchive(unfinished, zippwd, await collectReport(issueDateTime));
        renameHeld(unfinished, file);
      } catch (error) {
        await removeHeldFile(unfinished);
        throw error;
      }
      const elapsedMs = Math.round(performance.now() - startMs);
      log.info(`createZipArchive():${(await stat(file)).size} bytes, elapsed = ${elapsedMs}(ms)`);
    });
    return true;
  }
}
