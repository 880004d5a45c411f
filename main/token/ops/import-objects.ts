/*
 * Checks whether a token can hold a certificate's key, and installs certificates and private keys
 * through the token's own import methods. Those methods report failure as false, which is turned
 * here into an error with a localized text.
 */
import type { ImportOptions } from '../../../common/token-results';
import type { Session } from '../../../platform/cryptoki/session';
import { Logger } from '../../core/logger';
import { t } from '../../locales';
import type { Certificate } from '../../pki/certificate';
import type { BaseToken } from '../base-token';
import type { InstallKeyRequest } from '../requests';
import { allOrNothing } from './all-or-nothing';

const log = Logger.getLogger('BaseToken');

/** Throws when the token can't hold the certificate's key. */
export async function verifyKeyTypeAndSize(token: BaseToken, cert: Certificate): Promise<void> {
  const { publicKey, keyType } = cert;
  if (!publicKey) throw new Error(t('error.public-key-not-found'));
  if (!token.isKeyAlgoSupported(keyType)) {
    // The text is shown as it is, so the label must not be escaped: an "&" in it would otherwise
    // appear as "&amp;".
    const interpolation = { escapeValue: false };
    throw new Error(
      t('error.keytype-not-supported-by-token', { keyType, token: token.label, interpolation }),
    );
  }
  const keySize = publicKey.getKeySize();
  const [min, max] = [token.getMinKeySize(keyType), token.getMaxKeySize(keyType)];
  // Both limits are allowed sizes themselves.
  if (keySize < min || keySize > max) {
    throw new Error(t('error.keysize-not-supported-by-token', { keySize, min, max }));
  }
}

export async function installCert(
  token: BaseToken,
  session: Session,
  cert: Certificate,
  options: ImportOptions,
  objId?: Uint8Array,
): Promise<void> {
  const objectId = objId ?? token.generateObjectId(options.slot);
  if (!(await token.importX509Cert(session, objectId, cert.pem))) {
    throw new Error(t('error.import-cert-failed'));
  }
}

/** Each token takes a private key in one of two ways. */
export async function installPrivateKey(
  token: BaseToken,
  { session, pkcs8, extractable, options, objId }: InstallKeyRequest,
): Promise<void> {
  // The id is settled once, so both ways below create the key under the same one.
  const key = {
    session,
    objectId: objId ?? token.generateObjectId(options.slot),
    datab64: pkcs8,
    extractable,
    isHW: token.keyStoreType === 'HWToken',
    strongKeyProtection: options.strongKeyProtection ?? false,
  };
  // Unwrapping comes first. A false result and an error both lead on to the direct way, so an
  // error is just logged; the user hears of a failure only when the second way fails too.
  try {
    if (await allOrNothing(token, key.objectId, () => token.importPrivateKey(key))) return;
  } catch (error) {
    log.warn(`_installPrivateKey():The token doesn't unwrap the key, error = ${error}`);
  }
  if (!(await token.importPrivateKeyDirect(key))) {
    throw new Error(t('error.import-private-key-failed'));
  }
}
