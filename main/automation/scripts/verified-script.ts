import type { ScriptInfo } from '../../../common/cert-profile';
import { removeHeldFile } from '../../../platform/host/rename-held';
import { isSignatureTrusted } from '../../core/authenticode';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { t } from '../../locales';
import { CMS } from '../../pki/cms';
import { ScriptFileError, toFileError, writeToFile } from './script-file';

const log = Logger.getLogger('PostActionManager');

/** The platforms of scripts, by the name that texts have for them. */
const PLATFORMS = { win: 'win', mac: 'mac', lin: 'linux' } as const;

const EXTENSIONS = ['ps1', 'bat', 'sh', 'bash'];

export function targetPlatform(): keyof typeof PLATFORMS {
  return Misc.isWin() ? 'win' : Misc.isMac() ? 'mac' : 'lin';
}

/** Throws for what is no script, and for a script of another platform. The program's own actions always pass. */
export function validateScriptConfig(script: ScriptInfo): void {
  if (typeof script.type !== 'string') return;
  const [type, platform, extension] = [script.type, script.platform, script.extension].map((text) =>
    text.toLowerCase(),
  ) as [string, string, string];
  if (!script.id || !platform || !extension || !type) {
    throw new Error("Invalid script config, it doesn't contain required fields.");
  }
  if (type !== 'system' && type !== 'custom') {
    throw new Error(`Unsupported script type [${type}] encountered.`);
  }
  if (platform !== 'win' && platform !== 'mac' && platform !== 'lin') {
    throw new Error(`Unsupported script platform [${platform}] encountered.`);
  }
  if (!EXTENSIONS.includes(extension)) {
    throw new Error(`Unsupported script extension [${extension}] encountered.`);
  }
  if (!script.body) throw new Error('Invalid script content:length must be non-zero.');
  if (platform !== targetPlatform()) {
    const name = PLATFORMS[platform];
    throw new Error(`Couldn't execute ${name} script on non-${name} platform.`);
  }
}

/** PowerShell scripts of the system carry their signature inside, as Windows knows it. */
export function isSystemScript({ type, extension }: ScriptInfo): boolean {
  return String(type).toLowerCase() === 'system' && extension.toLowerCase() === 'ps1';
}

/** Gives the path of the script's file. Throws, and leaves no file, unless somebody trusted has signed the script. */
export async function writeVerifiedScript(script: ScriptInfo): Promise<string> {
  try {
    return await verifyAndWrite(script);
  } catch (error) {
    if (error instanceof ScriptFileError) throw error;
    log.error(`writeVerifiedScript():${script.name}: ${Misc.getErrMsg(error)}`);
    throw new Error(t('error.postscript.signature-invalid'), { cause: error });
  }
}

async function verifyAndWrite(script: ScriptInfo): Promise<string> {
  const { id, extension, body } = script;
  if (!isSystemScript(script)) {
    const { success, content, error, hindrance } = await CMS.verify(body);
    if (hindrance) throw toFileError(hindrance.cause);
    if (!success) throw new Error(`Failed to verify the script signature: ${error}`);
    // What was signed is the file in base64.
    return writeToFile(id, extension, content);
  }
  const path = writeToFile(id, extension, body);
  if (await isSignatureTrusted(path).catch(() => false)) return path;
  await removeHeldFile(path);
  throw new Error('Failed to verify the system script signature');
}
