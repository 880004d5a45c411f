import { UserType, YubiKeySlot } from '../../../common/enums';
import { t } from '../../locales';
import type { Slot } from '../../pkcs11/slot';
import type { SlotSession } from '../../pkcs11/slot-session';
import { tokenHooks } from '../token-hooks';

/** A YubiKey has fixed places for keys. The CKA_ID of an object names its place. */
const OBJECT_IDS = new Map<string, number>([
  [YubiKeySlot.Authentication, 0x01],
  [YubiKeySlot.DigitalSignature, 0x02],
  [YubiKeySlot.KeyManagement, 0x03],
  [YubiKeySlot.CardAuthentication, 0x04],
]);

export function yubiKeyObjectId(slot: string): Buffer {
  const id = OBJECT_IDS.get(slot);
  if (id === undefined) throw new Error('Unknown Slot for YubiKey');
  return Buffer.of(id);
}

/** The place of a key, by its CKA_ID in hex. */
export function findYubiKeySlot(ckaId: string): string | undefined {
  return [...OBJECT_IDS.keys()].find((slot) => yubiKeyObjectId(slot).toString('hex') === ckaId);
}

export function isMadeByYubico({ manufacturerID }: Pick<Slot, 'manufacturerID'>): boolean {
  return manufacturerID.includes('Yubi');
}

/** Whether an object id of the token names the place whose key asks for the PIN before each use. */
export function isInSignatureSlot(slot: Slot, objectId: string): boolean {
  return isMadeByYubico(slot) && objectId.endsWith('-02');
}

/**
 * Asks for the PIN of one use of a key. The token takes it only between the start of the operation and its
 * data. Throws when the user gives up, and the operation has ended then: one left open would refuse the next.
 */
export async function confirmPin(
  session: SlotSession,
  operation: { once(data: Uint8Array): unknown },
): Promise<void> {
  try {
    await askForPin(session);
  } catch (error) {
    try {
      operation.once(Uint8Array.of(0));
    } catch {
      // The token refuses to use the key, and that ends the operation too.
    }
    throw error;
  }
}

async function askForPin(session: SlotSession): Promise<void> {
  const window = tokenHooks.pinPad;
  const { tokenInfo, id } = session.slot.getToken();
  window.setInfoMsg(t('pin-pad.yubikey-digitalsignature-slot-msg'));
  try {
    const isCancelled = await window.loginPinPad(session, UserType.CONTEXT_SPECIFIC, tokenInfo, id);
    if (isCancelled) throw t('error.login-operation-canceled');
  } finally {
    window.clearInfoMsg();
  }
}
