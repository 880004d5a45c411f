import { isRecord } from '../../../common/is-record';
import { CertManager } from '../../certops/cert-manager';
import type { Caller } from '../../core/caller';
import { mayOpenWindow } from '../../core/page-rests';
import { t } from '../../locales';

/**
 * Throws where a page would disturb the user with the windows for certificates. Each one that opens takes the keyboard. And
 * while he is typing in one, the page that closes it gets the rest.
 */
export function assertUndisturbed(caller: Caller, parameter: unknown): void {
  const operation = isRecord(parameter) ? parameter.operation : undefined;
  if (operation !== 'open' && operation !== 'openTnc' && operation !== 'close') return;
  const { dialog, dialogOpener } = CertManager.getInstance();
  const isOwn = dialogOpener?.kind === 'client' && dialogOpener.origin === caller.origin;
  const isTypedIn = operation === 'close' && dialog?.isFocused;
  if (dialog && (!isOwn || isTypedIn)) throw new Error(t('error.window-in-use'));
  if (operation !== 'close' && !mayOpenWindow(caller)) throw new Error(t('error.asked-too-often'));
}
