import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Result } from '../../../../common/result';
import { Logger } from '../../../core/logger';
import { Misc } from '../../../core/misc';
import { ShellExec } from '../../../core/shell-exec';
import { t } from '../../../locales';
import type { BaseToken } from '../../base-token';
import { failed } from '../../outcome';

/** Windows tells cards apart by their CHUID, and takes notice of new certificates only when it has changed. */

const log = Logger.getLogger('YubiKey');

const FILE_NAME = 'yubico-piv-tool.exe';

export type ToolResult = Result & { stdout: string };

const refused = (error: string): ToolResult => ({ ...failed(error), stdout: '' });
export const chuidFailed = () => t('sync-cert-os-store.reset-chuid-failed');

/** The tool comes with the library. */
export function getYubicoPivToolPath(library: string): string | undefined {
  const path = pathBeside(library);
  return Misc.isWin() && existsSync(path) ? path : undefined;
}

const pathBeside = (library: string) => join(dirname(library), FILE_NAME);

export const toolNotFound = (path: string) =>
  t('sync-cert-os-store.yubico-piv-tool-not-found', { path, interpolation: { escapeValue: false } });

/** `slotInfo` names the reader: without it the tool takes the first YubiKey that it finds. */
type Device = Pick<BaseToken, 'library' | 'slotInfo'>;

export async function runYubicoPivToolCmd(
  { library, slotInfo }: Device,
  args: readonly string[],
  secrets: readonly string[] = [],
): Promise<ToolResult> {
  if (!Misc.isWin()) return refused('yubico-piv-tool is only supported on Windows.');
  const program = getYubicoPivToolPath(library);
  if (!program) return refused(toolNotFound(pathBeside(library)));
  try {
    const options = { env: { LANG: 'en_US.UTF-8' } };
    const command = [program, `--reader=${slotInfo.slotDescription}`, ...args] as const;
    const response = await ShellExec.getInstance().runCmd(command, { secrets, options });
    const { success, error, stdout } = response;
    return { success, error, stdout };
  } catch (error) {
    return refused(Misc.getErrMsg(error));
  }
}

/** Gives the card a new CHUID. */
export async function setChuid(device: Device, pin: string): Promise<ToolResult> {
  const written = await runYubicoPivToolCmd(device, ['-averify-pin', '--pin', pin, '-aset-chuid'], [pin]);
  if (!written.success) return refused(written.error || chuidFailed());
  const status = await runYubicoPivToolCmd(device, ['-astatus']);
  if (!status.success) return refused(status.error || chuidFailed());
  const success = isChuidSet(status.stdout);
  return { success, error: success ? '' : chuidFailed(), stdout: status.stdout };
}

/** Takes what the tool says of the card's state. */
export function isChuidSet(statusOutput: string): boolean {
  const chuid = /CHUID:\s*(.*)/i.exec(statusOutput)?.[1]?.trim() ?? '';
  return chuid !== '' && chuid.toLowerCase() !== 'no data available';
}

export async function isChuidSetOnToken(device: Device): Promise<boolean> {
  if (!Misc.isWin()) return false;
  const { success, error, stdout } = await runYubicoPivToolCmd(device, ['-astatus']);
  if (!success) log.error(`isChuidSetOnToken():${error}`);
  return success && isChuidSet(stdout);
}
