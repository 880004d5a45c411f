import { gt } from 'semver';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { shellExec } from '../../core/shell-exec';

const log = Logger.getLogger('InstalledVersions');

/** The versions under which Windows lists a program for removal, one for each installation. */
export async function listInstalledVersions(displayName: string): Promise<string[]> {
  if (!Misc.isWin()) return [];
  const query =
    "(Get-ItemProperty 'HKLM:\\Software\\Microsoft\\Windows\\CurrentVersion\\Uninstall\\*'" +
    `| Where-Object {$_.DisplayName -eq '${displayName}'}).DisplayVersion`;
  const { stdout } = await shellExec.runCmd(query, { shellType: 'powershell' });
  return toLines(stdout);
}

/** The highest of them, or an empty text. */
export async function findInstalledVersion(displayName: string): Promise<string> {
  const versions = await listInstalledVersions(displayName);
  if (versions.length === 0) return '';
  const highest = versions.reduce((best, version) => (gt(version, best) ? version : best));
  if (versions.length > 1) {
    log.info(`Multiple versions of ${displayName} detected. Selecting the max-version=${highest}`);
  }
  return highest;
}

export function toLines(output: string): string[] {
  return output
    .split(/\r?\n/)
    .map((line) => line.trim())
    .filter((line) => line !== '');
}
