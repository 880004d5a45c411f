import type { Result } from '../../../common/result';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { t } from '../../locales';
import type { Crypto } from '../../pkcs11/crypto';
import { readObject } from '../../pkcs11/read-object';
import type { Certificate } from '../../pki/certificate';
import type { BaseToken } from '../base-token';
import { failed } from '../outcome';
import { assertSameCard } from '../same-card';
import { tokenHooks } from '../token-hooks';
import { requireLogin, runLocked } from './locked-work';
import { type KeyItem, type KeyMap, keyMatcher } from './match-keys';
import { readCertificate } from './read-certificate';
import { isMadeByYubico } from './yubikey-slots';

const log = Logger.getLogger('BaseToken');

/**
 * Removes a certificate and then the keys that nothing else needs. `success` tells of the certificate alone:
 * keys may have stayed, with or without an `error`.
 */
export async function deleteCert(token: BaseToken, certId: string): Promise<Result> {
  const cert = token.certificates.get(certId);
  if (!cert) return failed(t('error.cert-not-exist'));
  const { crypto } = token;
  if (!crypto) return failed('Not Found Crypto');

  let success = false;
  const { error } = await runLocked(token, 'deleteCert', async () => {
    await requireLogin(token, 'delete');
    assertSameCard(token);
    await destroyCertificate(crypto, cert);
    success = true;
    await destroyKeys(token, crypto, cert);
  });
  if (success) await forget(token, cert);
  return { success, error };
}

export async function destroyCertificate({ certStorage }: Crypto, { id, pem }: Certificate): Promise<void> {
  const isThere = async () => {
    const value = await certStorage.getValue(id);
    // A later certificate may have taken over the id.
    return value !== undefined && Misc.arrayBufferToBase64(value) === pem;
  };
  if (!(await isThere())) {
    log.warn(`deleteCert():The certificate is gone already, id = ${id}`);
    return;
  }
  try {
    await certStorage.removeItem(id);
  } catch (error) {
    // The card may have done the work although the call failed.
    if (await isThere()) throw error;
  }
}

async function destroyKeys(token: BaseToken, crypto: Crypto, cert: Certificate): Promise<void> {
  const keymap: KeyMap = await crypto.keyStorage.keymap();
  const memo = new Map<string, Uint8Array>();
  const idOf = ({ id }: { id: string }) => token.extractKeyId(id);
  // Each place of a YubiKey is used for itself, also without a certificate.
  const isInReach = (key: KeyItem) => !isMadeByYubico(token.slotInfo) || idOf(key) === cert.mid;
  const own = [...keymap.values()].filter(isInReach).filter(keyMatcher(token, cert, keymap, memo));
  // A private EC key is known by the public key of its CKA_ID alone, so both of a pair are needed.
  const needed = new Set<string>();
  // Asked of the token itself: other programs write there too.
  for (const [index, id] of (await crypto.certStorage.keys()).entries()) {
    // Nothing for a certificate request, and for a certificate that can't be read.
    const other = readObject(crypto.session, () => readCertificate(token, crypto, id, index));
    // Where no key can be read, the CKA_ID tells whose it is.
    if (!other?.publicKey) needed.add(token.extractKeyId(id));
    else {
      for (const type of ['private', 'public'] as const) {
        const key = await token.findKeyByCertEx(type, other, keymap, memo);
        if (key && own.some(({ id }) => id === key.id)) needed.add(key.mid);
      }
    }
  }
  for (const key of own) {
    if (needed.has(idOf(key))) {
      log.info(`deleteCert():Another certificate needs the key, id = ${key.id}`);
      continue;
    }
    const remove = () => crypto.keyStorage.removeItem(key.id);
    try {
      // Nobody would ever see it again, so one failed call must not leave it behind.
      await remove().catch(remove);
    } catch (error) {
      log.warn(`deleteCert():The key stays, id = ${key.id}, error = ${error}`);
    }
  }
}

/** In this order: the clean-up looks whether a copy of the certificate is left. */
async function forget(token: BaseToken, { id, thumbprintSha256, spkiHash }: Certificate): Promise<void> {
  token.certificates.delete(id);
  try {
    await tokenHooks.cleanUpOnDelete(thumbprintSha256, spkiHash, token.id);
  } catch (error) {
    log.error(`deleteCert():cleanUpOnDelete failed, error = ${error}`);
  }
}
