import { UserType, YubiKeySlot } from '../../../common/enums';
import type { TextKey } from '../../../common/text-key';
import type { TokenObject } from '../../../platform/cryptoki/token-object';
import { t } from '../../locales';
import type { Crypto } from '../../pkcs11/crypto';
import type { SlotSession } from '../../pkcs11/slot-session';
import { tokenHooks } from '../token-hooks';
import { isMadeByYubico, yubiKeyObjectId } from './yubikey-slots';

/**
 * Asks for the PIN of one use of a hardware token's key, where the key wants it each time. The token takes it only
 * between the start of the operation and its data. Throws when the user gives up, and the operation has ended then: one
 * left open would refuse the next.
 */
export async function confirmPin(
  { session, slot }: Crypto,
  key: TokenObject,
  operation: { once(data: Uint8Array): unknown },
): Promise<void> {
  try {
    const { id, alwaysAuth } = key.tryGetAttributes(['id', 'alwaysAuth']);
    if (isMadeByYubico(slot) && id?.equals(yubiKeyObjectId(YubiKeySlot.DigitalSignature))) {
      await askForPin(session, 'pin-pad.yubikey-digitalsignature-slot-msg');
    } else if (alwaysAuth) {
      await askForPin(session, 'pin-pad.key-asks-each-time-msg');
    }
  } catch (error) {
    try {
      operation.once(Uint8Array.of(0));
    } catch {
      // The token refuses to use the key, and that ends the operation too.
    }
    throw error;
  }
}

async function askForPin(session: SlotSession, reason: TextKey): Promise<void> {
  const window = tokenHooks.pinPad;
  const { tokenInfo, id } = session.slot.getToken();
  window.setInfoMsg(t(reason));
  try {
    const isCancelled = await window.loginPinPad(session, UserType.CONTEXT_SPECIFIC, tokenInfo, id);
    if (isCancelled) throw t('error.login-operation-canceled');
  } finally {
    window.clearInfoMsg();
  }
}
