import { Logger } from './logger';
import { quoteWord } from './shell-command';
import { shellExec } from './shell-exec';

const log = Logger.getLogger('Authenticode');

/** Whether Windows trusts the signature inside a file: a script or an installer. */
export async function isSignatureTrusted(path: string): Promise<boolean> {
  const ask = async (member: string) => {
    const command = `Get-AuthenticodeSignature -FilePath ${quoteWord('powershell', path)} | Select -exp ${member}`;
    return (await shellExec.runCmd(command, { shellType: 'powershell' })).stdout.trim();
  };
  const status = await ask('Status');
  if (status !== 'Valid') {
    log.error(`isSignatureTrusted():${path}: ${status}`);
    return false;
  }
  log.info(
    `isSignatureTrusted():${path} is signed by ${await ask('SignerCertificate | Select -exp Thumbprint')}`,
  );
  return true;
}
