import { isDeepStrictEqual } from 'node:util';
import { type AnyReply, COMMAND_PATH } from '../../../common/commands';
import { isRecord } from '../../../common/is-record';
import { type Caller, currentCaller, goOn } from '../../core/caller';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { t } from '../../locales';
import { DeviceManager } from '../../server/device/device-manager';
import { isNamedHost, originOf } from '../../server/sign-in/hosts';
import { questions, type Wanted } from '../commands/questions';
import { program } from '../program';
import { APIDispatcher } from './api-dispatcher';
import { assertUndisturbed } from './page-windows';

const log = Logger.getLogger('APISession');

/** No name of a host is longer, with its scheme and port. */
const LONGEST_ORIGIN = 300;

interface AnyRule {
  refused: object;
  find(parameter: Record<string, unknown>): Wanted | undefined | Promise<Wanted | undefined>;
}

const byCommand = new Map<string, AnyRule>(
  Object.entries(questions).map(([name, rule]) => [COMMAND_PATH + name, rule as AnyRule]),
);

/** Runs a client's command. What a web page may not do by itself waits for the user's yes. */
export async function askingFirst(
  command: string,
  parameter: unknown,
  run: () => Promise<AnyReply>,
): Promise<AnyReply> {
  const caller = currentCaller();
  const rule = byCommand.get(command);
  // Without a record these commands do nothing.
  if (!rule || !isRecord(parameter) || (await isTrusted(caller))) return run();
  let wanted: Wanted | undefined;
  try {
    assertUndisturbed(caller, parameter);
    wanted = await rule.find(parameter);
    if (!wanted) return goOn({ replaceable: '' }, run);
    let isAllowed = true;
    for (let each: Wanted | undefined = wanted; each && isAllowed; each = each.also) {
      const { wish, subject } = each;
      isAllowed = await program.askUser({ wish, subject, asker: nameOf(caller) }, caller.gone);
    }
    // The yes is for what the user has read, not for what has taken its place since.
    const isSame = isAllowed && isDeepStrictEqual(await rule.find(parameter), wanted);
    if (!isSame) throw new Error(t('error.not-allowed'));
  } catch (error) {
    return { success: false, command, error: Misc.getErrMsg(error), ...rule.refused };
  }
  return goOn({ replaceable: wanted.replaced ?? '' }, run);
}

/** Programs of the user's own, and the web services that he, the administrator or the build has chosen. */
async function isTrusted({ origin }: Caller): Promise<boolean> {
  if (!APIDispatcher.getInstance().holdsSharedPort()) return false;
  if (origin === undefined || isNamedHost(origin)) return true;
  try {
    const settings = [...(await DeviceManager.getInstance().getAllDeviceSettings()).values()];
    return settings.some(({ valid, hostURL }) => valid && originOf(hostURL) === origin);
  } catch (error) {
    log.debug(`isTrusted():No registration can be read: ${Misc.getErrMsg(error)}`);
    return false;
  }
}

/** What a browser sends is no more than scheme, host and port. Others may send anything, also past another program. */
function nameOf({ origin = '' }: Caller): string {
  const isFromBrowser = APIDispatcher.getInstance().holdsSharedPort() && origin.length <= LONGEST_ORIGIN;
  if (!isFromBrowser || !URL.canParse(origin)) return '';
  const { protocol, host } = new URL(origin);
  return host && `${protocol}//${host}`;
}
