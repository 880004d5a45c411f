/*
 * Looks for the device token by its label and, where there is none, initializes one with the fixed
 * PINs of the tests.
 */
import { KeyStoreIds, UserType } from '../../common/enums';
import { DeviceToken } from '../../main/token/kinds/device-token';
import type { Cryptoki } from '../../platform/cryptoki/types';
import { initializeToken, loadToken, openModule, PIN, SO_PIN } from './tokens';

/** The device token that a start of the program finds, or makes, through this library. */
export async function openDeviceToken(lib: Cryptoki): Promise<DeviceToken> {
  const module = openModule(lib, { id: KeyStoreIds.HVSWKS, type: 'SWToken' });
  // PKCS #11 pads labels with blanks to a fixed length, so an untrimmed one would not match.
  const labels = lib.C_GetSlotList(true).map((slot) => lib.C_GetTokenInfo(slot).label.trimEnd());
  const slot = labels.indexOf(DeviceToken.LABEL);
  if (slot >= 0) return (await loadToken(module, slot)) as DeviceToken;
  const token = (await loadToken(module, initializeToken(module, DeviceToken.LABEL))) as DeviceToken;
  // Each change needs the current PIN, which the token itself supplies. A token that was found
  // keeps its PINs.
  await token.changePIN(PIN, await token.userPin(), UserType.USER);
  await token.changePIN(SO_PIN, await token.soPin(), UserType.SO);
  return token;
}
