import type { ExportResult } from '../../../common/token-results';
import type { BaseToken } from '../base-token';

export async function exportCert(
  _token: BaseToken,
  _format: string,
  _datab64: string,
  _passwd: string,
  _importCA?: string[],
  _encAlgo?: string,
): Promise<ExportResult> {
  throw new Error('not built yet');
}
