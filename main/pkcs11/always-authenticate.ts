import * as core from 'webcrypto-core';
import { UserType } from '../../common/enums';
import { ObjectClass } from '../../platform/cryptoki/constants';
import type { Crypto } from './crypto';
import type { CryptoKey } from './crypto-key';

/** A container that can ask for the PIN of a key. */
export interface Reauthentication {
  onAlwaysAuthenticate?(key: CryptoKey, container: Crypto): Promise<string | undefined>;
}

/**
 * Logs in for one use of a key that demands it. Comes after the operation has started on the key and before
 * its data; whoever started the operation ends it when this fails.
 */
export async function alwaysAuthenticate(
  key: CryptoKey,
  container: Crypto & Reauthentication,
): Promise<void> {
  const { p11Object } = key;
  if (p11Object.class !== ObjectClass.PRIVATE_KEY || !p11Object.getAttribute('alwaysAuth')) return;
  if (!container.onAlwaysAuthenticate) {
    throw new core.CryptoError(
      "Crypto key requires re-authentication, but Crypto doesn't have 'onAlwaysAuthenticate' method",
    );
  }
  const pin = await container.onAlwaysAuthenticate(key, container);
  if (pin) await container.session.loginAsync(pin, UserType.CONTEXT_SPECIFIC);
}
