import { YubiKeySlot } from '../../../common/enums';
import type { Slot } from '../../pkcs11/slot';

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
