import { isRecord } from '../../../common/is-record';
import { Misc } from '../../core/misc';
import { t } from '../../locales';
import { PROVIDER_NAME } from '../../token/kinds/hvl-status';
import { TokenManager } from '../../token/token-manager';
import { attempt, fetchDiagnosisInfo } from './summary';
import { query, queryForReport } from './system-query';

export interface Report {
  /** What the operating system says of itself, framed command by command. */
  sections: string[];
  info: object;
}

const NOT_AVAILABLE = 'N/A';

/** All that the archive holds beside the files of the program. */
export async function collectReport(issueDateTime: string): Promise<Report> {
  const summary = await fetchDiagnosisInfo();
  const times = {
    ...(issueDateTime && { issueDateTime }),
    reportGeneratedAt: Misc.date('yyyy-MM-dd hh:mm:ss'),
    timezone: Intl.DateTimeFormat().resolvedOptions().timeZone,
  };
  const cspList = await attempt('fetchCspList', fetchCspList);
  const issue = t('diagnosis.issue-enc');
  const hvlPackageInfo = (await attempt('fetchHvlPackageInfo', fetchHvlPackageInfo)) ?? issue;
  const hvlProviderExists =
    (await attempt('fetchHvlProviderExistsStatus', fetchHvlProviderExistsStatus)) ?? issue;
  const sections = [
    cspList,
    await attempt('fetchTempDirPermissions', fetchTempDirPermissions),
    await attempt('fetchAppLockerEffectivePolicy', fetchAppLockerEffectivePolicy),
    await attempt('getTpmDetails', getTpmDetails),
  ];
  return {
    sections: sections.flatMap((section) => section || []),
    info: { ...summary, ...times, hvlPackageInfo, hvlProviderExists },
  };
}

const fetchCspList = async () => (Misc.isWin() ? queryForReport('certutil -csplist', 'powershell') : '');

async function fetchTempDirPermissions(): Promise<string> {
  const { TEMP, TMP, TMPDIR } = process.env;
  if (Misc.isWin()) {
    const folder = TEMP || TMP;
    return folder ? queryForReport('icacls', 'cmd', [folder]) : '';
  }
  if (!Misc.isMac()) return '';
  const parts: string[] = [];
  for (const folder of [TMPDIR, '/tmp']) {
    if (folder) parts.push(await queryForReport('ls -ld', 'sh', [folder]));
  }
  return parts.join('\n\n');
}

const fetchAppLockerEffectivePolicy = async () =>
  Misc.isWin() ? queryForReport('Get-AppLockerPolicy -Effective -Xml', 'powershell') : '';

const getTpmDetails = async () =>
  Misc.isWin() ? queryForReport('tpmtool getdeviceinformation', 'powershell') : '';

/** The software key store as it is installed: JSON text, or empty when there is nothing to tell. */
async function fetchHvlPackageInfo(): Promise<string> {
  if (Misc.isMac()) {
    const version = await TokenManager.getInstance().getHVLToken()?.getInstalledProvTokenVer();
    return version === undefined ? '' : describePackage({ Name: PROVIDER_NAME, Version: version });
  }
  if (!Misc.isWin()) return '';
  const command = `Get-Package -Name '${PROVIDER_NAME}' | Select-Object Name, Version, Source, ProviderName | ConvertTo-Json`;
  const { success, stdout } = await query(command, 'powershell');
  const answer = stdout.trim();
  if (!success || !answer) return '';
  let installed: unknown;
  try {
    installed = JSON.parse(answer);
  } catch {
    return answer;
  }
  return describePackage(isRecord(installed) ? installed : {});
}

function describePackage({ Name, Version, Source, ProviderName }: Record<string, unknown>): string {
  return JSON.stringify({
    Name: Name || NOT_AVAILABLE,
    Version: Version || NOT_AVAILABLE,
    Source: Source || NOT_AVAILABLE,
    ProviderName: ProviderName || NOT_AVAILABLE,
  });
}

function fetchHvlProviderExistsStatus(): string {
  const token = TokenManager.getInstance().getHVLToken();
  if (!token) return 'Not Checked';
  return token.isHVLFileExists() ? 'Exists' : 'Not Exists';
}
