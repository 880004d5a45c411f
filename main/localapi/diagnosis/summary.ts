import type { DiagnosisInfo } from '../../../common/commands/program';
import { KeyStoreIds, TokenRegStatus } from '../../../common/enums';
import { CertManager } from '../../certops/cert-manager';
import { ConfigManager } from '../../core/config/config-manager';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import type { ShellType } from '../../core/shell-command';
import { t } from '../../locales';
import { TokenManager } from '../../token/token-manager';
import { query } from './system-query';

const log = Logger.getLogger('DiagnosisManager');

type SystemVersion = Pick<DiagnosisInfo, 'osName' | 'osBuildVersion'>;
type KeyStoreState = Pick<DiagnosisInfo, 'hvlInitStatus' | 'hvlRegStatus'>;

/** The state of this computer in a few words. Never throws. */
export async function fetchDiagnosisInfo(): Promise<DiagnosisInfo> {
  const system = await attempt('fetchOsVersionInfo', fetchOsVersionInfo);
  const tokenCertsCount = await attempt('fetchTokenCertsInfo', fetchTokenCertsInfo);
  const keyStore = await attempt('fetchHvlRelatedInfo', fetchHvlRelatedInfo);
  const issue = t('diagnosis.issue-enc');
  return {
    osName: system?.osName ?? issue,
    osBuildVersion: system?.osBuildVersion ?? issue,
    tokenCertsCount: tokenCertsCount ?? issue,
    hvlInitStatus: keyStore?.hvlInitStatus ?? issue,
    hvlRegStatus: keyStore?.hvlRegStatus ?? issue,
    issueEnc: !system || tokenCertsCount === undefined || !keyStore,
  };
}

/** Nothing when the step fails. */
export async function attempt<T>(name: string, step: () => T | Promise<T>): Promise<T | undefined> {
  try {
    return await step();
  } catch (error) {
    log.error(`${name}():${Misc.getErrMsg(error)}`);
    return undefined;
  }
}

async function fetchOsVersionInfo(): Promise<SystemVersion> {
  const version = { osName: '', osBuildVersion: '' };
  if (Misc.isWin()) {
    version.osName = await output('(Get-Ciminstance Win32_OperatingSystem).Caption', 'powershell');
    const answer = await output('ver', 'cmd');
    if (answer) version.osBuildVersion = readWindowsBuild(answer);
  } else if (Misc.isMac()) {
    const answer = await output('sw_vers -productName; sw_vers -productVersion; sw_vers -buildVersion', 'sh');
    if (answer) Object.assign(version, readMacVersion(answer));
  }
  if (!version.osName || !version.osBuildVersion) {
    log.warn(`fetchOsVersionInfo():incomplete: ${JSON.stringify(version)}`);
  }
  return version;
}

/** The trimmed output; empty when the command fails. */
async function output(command: string, shellType: ShellType): Promise<string> {
  const { success, stdout } = await query(command, shellType);
  return success ? stdout.trim() : '';
}

/** From "Microsoft Windows [Version 10.0.19045.3803]", whatever the word is in the language of Windows. */
function readWindowsBuild(answer: string): string {
  const [build] = /\d+(\.\d+){2,}/.exec(answer) ?? [];
  if (build === undefined) throw new Error(`Unexpected answer of ver: ${answer}`);
  return build;
}

function readMacVersion(answer: string): SystemVersion {
  const [name, release, osBuildVersion] = answer.split(/\r?\n/);
  if (osBuildVersion === undefined) throw new Error(`Unexpected answer of sw_vers: ${answer}`);
  return { osName: `${name} ${release}`, osBuildVersion };
}

function fetchTokenCertsInfo(): string {
  const certificates = CertManager.getInstance().getAll();
  const counts = TokenManager.getInstance()
    .getTokens()
    .map(({ id, name }) => [name, certificates.filter(({ tokenId }) => tokenId === id).length]);
  return JSON.stringify(Object.fromEntries(counts));
}

async function fetchHvlRelatedInfo(): Promise<KeyStoreState> {
  const { keystores } = ConfigManager.getInstance().getConfig();
  if (!keystores.find(({ id }) => id === KeyStoreIds.HVSWKS)?.enable) {
    return { hvlInitStatus: t('diagnosis.hvl-not-enabled'), hvlRegStatus: TokenRegStatus.UNKNOWN };
  }
  const token = TokenManager.getInstance().getHVLToken();
  if (!token) throw new Error('HVL token not found.');
  const isInitialized = token.status === 'ACTIVE';
  return {
    hvlInitStatus: t(isInitialized ? 'diagnosis.hvl-initd' : 'diagnosis.hvl-not-initd'),
    hvlRegStatus: await token.getRegistrationStatus(),
  };
}
