import { isRecord } from '../../../common/is-record';
import { CertManager } from '../../certops/cert-manager';
import type { Caller } from '../../core/caller';
import { PageRests } from '../../core/page-rests';
import { t } from '../../locales';

const rests = new PageRests();

/**
 * Throws where a page would disturb the user with the windows for certificates. Each one that opens takes the keyboard. And
 * while he is typing in one, the page that closes it gets the rest.
 */
export function assertUndisturbed(caller: Caller, parameter: unknown): void {
  const operation = isRecord(parameter) ? parameter.operation : undefined;
  if (operation !== 'open' && operation !== 'openTnc' && operation !== 'close') return;
  if (operation !== 'openTnc' && isInUse(caller)) throw new Error(t('error.window-in-use'));
  if (operation === 'close') return;
  if (rests.isResting(caller)) throw new Error(t('error.asked-too-often'));
  rests.countVain(caller, 'unasked');
}

/** The user types there, or has opened it himself. */
function isInUse({ origin }: Caller): boolean {
  const { dialog, dialogOpener } = CertManager.getInstance();
  if (!dialog) return false;
  return dialog.isFocused || dialogOpener?.kind !== 'client' || dialogOpener.origin !== origin;
}
