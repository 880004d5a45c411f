import { ContextUtils } from '../../core/context-utils';
import { Manager } from '../../core/manager';
import { Misc } from '../../core/misc';
import { once } from '../../core/once';
import { type RunOptions, ShellExec } from '../../core/shell-exec';
import { t } from '../../locales';

/** Any client can ask, and a directory that doesn't answer would hold up every other command of the program. */
const LIMIT: RunOptions = { options: { timeout: 120_000 } };

const SID = /^S-\d-(\d+-){1,14}\d+$/;

/** Asks the operating system about the user's account in the Active Directory. */
export class LocalInfoManager extends Manager {
  static readonly getInstance = once(() => new LocalInfoManager());

  async getInfo(localInfoType: string): Promise<string> {
    if (localInfoType === 'SID') return this.getSid();
    if (localInfoType === 'DomainName') return this.getADDomainName();
    throw new Error(`Unsupported localInfoType=${localInfoType}`);
  }

  /** The domain that this computer belongs to. */
  async getADDomainName(): Promise<string> {
    if (!Misc.isWin() && !Misc.isMac()) throw new Error(t('error.mac-win-supported'));
    const command = Misc.isWin() ? 'dsregcmd /status' : 'dsconfigad -show';
    const { success, stdout, error } = await ShellExec.getInstance().runCmd(command, {
      ...LIMIT,
      shellType: Misc.isWin() ? 'cmd' : 'sh',
    });
    if (!success) throw new Error(`Failed to obtain AD Domain Name with error=${error}`);
    // The name stands in the same line: an empty one must not become the line that follows.
    const line = Misc.isWin()
      ? /DomainName[ \t]*:[ \t]*(\S.*)/
      : /Active Directory Domain[ \t]+=[ \t]+(\S.*)/;
    const name = line.exec(stdout)?.[1];
    if (name) return name;
    if (Misc.isMac() && stdout !== '') throw new Error('No domain found from dsconfigad -show');
    throw new Error(t('error.local-info.not-domain-joined'));
  }

  /** The user's security identifier in that domain. */
  async getSid(): Promise<string> {
    const domain = await this.getADDomainName();
    const sid = Misc.isWin() ? await findSidOnWindows(domain) : await findSidOnMac(domain);
    this.checkSID(sid);
    return sid;
  }

  checkSID(text: string): void {
    if (!SID.test(text)) throw new Error(t('error.local-info.failed-to-obtain-sid'));
  }
}

/** An empty text when the account isn't one of the domain. */
async function findSidOnWindows(domain: string): Promise<string> {
  const { success, stdout } = await ShellExec.getInstance().runCmd('whoami /user', {
    ...LIMIT,
    shellType: 'powershell',
  });
  // No more than the domain: letters of the user's name that the console lacks are printed as "?".
  const start = `${domain}\\`.toLowerCase();
  const line = stdout.split(/\r?\n/).find((text) => text.toLowerCase().startsWith(start));
  // The name of the account before it can have blanks of its own.
  return (success && line?.trim().split(/\s+/).at(-1)) || '';
}

async function findSidOnMac(domain: string): Promise<string> {
  const account = `${ContextUtils.getUsername()}@${domain}`;
  const { success, stdout, error } = await ShellExec.getInstance().runCmd(
    ['dsmemberutil', 'getsid', '-U', account],
    LIMIT,
  );
  if (!success) throw new Error(`Failed to obtain SID with error=${error}`);
  return stdout.trim();
}
