import { ObjectClass } from '../../../platform/cryptoki/constants';
import type { Session } from '../../../platform/cryptoki/session';
import { currentCaller } from '../../core/caller';
import { t } from '../../locales';

/**
 * Comes right before a new key takes its place on a YubiKey. The place was free when a web page's call came, but the
 * call may have waited while the user made a key of his own there.
 */
export function spareKey(session: Session, place: Uint8Array): void {
  if (!currentCaller().sparesKeys) return;
  // Not every login shows the private one.
  for (const type of [ObjectClass.PRIVATE_KEY, ObjectClass.PUBLIC_KEY]) {
    if (session.find({ class: type, id: place }).length > 0) throw new Error(t('error.not-allowed'));
  }
}
