import { existsSync } from 'node:fs';
import type { Result } from '../../../common/result';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { ShellExec } from '../../core/shell-exec';
import { failed, succeeded } from '../outcome';
import { TOKEN_PROGRAM } from './hvl-status';

const log = Logger.getLogger('HVLToken');

/** Has the operating system look anew at what the software key store holds. */
export async function postActions(): Promise<Result> {
  const result = await synchronize().catch((error) => failed(Misc.getErrMsg(error)));
  log.info(`postActions():Execute post actions with result=${JSON.stringify(result)}`);
  return result;
}

async function synchronize(): Promise<Result> {
  const shell = ShellExec.getInstance();
  if (Misc.isWin()) {
    // Listing the providers loads the key store's own, and that one synchronises.
    const { success, error } = await shell.runCmd('certutil -csplist', { lockName: 'hvlproviderSync' });
    return { success, error };
  }
  if (Misc.isMac()) {
    // Without the application the system doesn't see the key store at all.
    if (!existsSync(TOKEN_PROGRAM)) return succeeded();
    shell.runCmd([TOKEN_PROGRAM, 'sync'], { lockName: 'hvltokenSync' }).catch((error) => {
      log.error(`postActions():Caught Exception = ${error}`);
    });
    return succeeded();
  }
  return failed('');
}
