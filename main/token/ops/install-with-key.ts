import type { ImportOptions } from '../../../common/token-results';
import { ObjectClass } from '../../../platform/cryptoki/constants';
import type { Session } from '../../../platform/cryptoki/session';
import { Logger } from '../../core/logger';
import { t } from '../../locales';
import { CryptoKey } from '../../pkcs11/crypto-key';
import type { Key } from '../../pkcs11/keys/key';
import type { Certificate } from '../../pki/certificate';
import type { BaseToken } from '../base-token';
import { destroyCertificate } from './delete-cert';
import { isKeyOf } from './is-key-of';
import { parsePkcs8 } from './pkcs8-key';
import { isExportChosen } from './unwrap-private-key';
import { isMadeByYubico } from './yubikey-slots';

const log = Logger.getLogger('BaseToken');

/** What an import replaces: the same certificate, and its private key where it has one. */
interface Replaced {
  certificate: Certificate;
  key?: Key;
}

/**
 * Installs a certificate with its private key. An old key goes only when the new one is in. What is on the token
 * already gets no second copy, but a key that may be exported now and might not before, or the other way round, is
 * replaced.
 */
export async function installWithKey(
  token: BaseToken,
  session: Session,
  certificate: Certificate,
  pkcs8: string,
  extractable: boolean,
  options: ImportOptions,
  old?: Replaced,
): Promise<void> {
  await token._verifyKeyTypeAndSize(certificate);
  assertKeyOf(pkcs8, certificate);
  // The places of a YubiKey each need a key of their own.
  const isShared = !old && !isMadeByYubico(token.slotInfo);
  const present = isShared ? await token.findKeyByCert('private', certificate) : undefined;
  const objectId = present
    ? Buffer.from(present.mid, 'hex')
    : await chooseObjectId(token, certificate, options, old);
  const install = () => token._installPrivateKey(session, pkcs8, extractable, options, objectId);
  if (present) {
    const isOtherChoice = isExportChosen(token) && present.extractable !== extractable;
    if (isOtherChoice) await replaceKey(token, session, objectId, present, install);
    if (await token.findCertByThumbprint(certificate.thumbprintSha256)) return;
    return token._installCert(session, certificate, options, objectId);
  }
  if (!old) {
    await install();
  } else if (old.key?.mid === objectId.toString('hex')) {
    // A token with fixed places holds one key in each, so the old one has to make room.
    await removeKey(token, old.key);
    await removeCertificate(token, old);
    await install();
  } else {
    await replaceKey(token, session, objectId, old.key, install);
    await removeCertificate(token, old);
  }
  await token._installCert(session, certificate, options, objectId);
}

/**
 * Devices tell whose private EC key is by the public key of the same CKA_ID alone. So where the public key came
 * first, with another certificate, the private one joins it.
 */
async function chooseObjectId(
  token: BaseToken,
  certificate: Certificate,
  options: ImportOptions,
  old: Replaced | undefined,
): Promise<Buffer> {
  const objectId = token.generateObjectId(options.slot);
  if (old?.key || isMadeByYubico(token.slotInfo)) return objectId;
  const publicKey = await token.findKeyByCert('public', certificate);
  return publicKey?.mid ? Buffer.from(publicKey.mid, 'hex') : objectId;
}

async function replaceKey(
  token: BaseToken,
  session: Session,
  objectId: Buffer,
  old: Key | undefined,
  install: () => Promise<void>,
): Promise<void> {
  await install();
  try {
    await removeKey(token, old);
  } catch (error) {
    // The old key stays in use, and a second copy of it must not lie about.
    for (const copy of session.find({ class: ObjectClass.PRIVATE_KEY, id: objectId })) {
      if (CryptoKey.getID(copy) !== old?.id) session.destroy(copy);
    }
    throw error;
  }
}

async function removeKey(token: BaseToken, key: Key | undefined): Promise<void> {
  if (key) await token.crypto?.keyStorage.removeItem(key.id);
}

async function removeCertificate(token: BaseToken, { certificate }: Replaced): Promise<void> {
  if (!(await token._removeCertWithPubkey(certificate))) {
    throw new Error('Failed to delete the already existing certificate.');
  }
}

/** Before anything changes: an unreadable key or a stranger's must not take the place of the right one. */
function assertKeyOf(pkcs8: string, certificate: Certificate): void {
  let isMatch: boolean;
  try {
    isMatch = isKeyOf(parsePkcs8(pkcs8), certificate);
  } catch (error) {
    log.error(`assertKeyOf():The private key can't be read, error = ${error}`);
    throw new Error(t('error.import-private-key-failed'));
  }
  if (!isMatch) throw new Error(t('error.invalid-cert-data'));
}

/** False when the token refuses. */
export async function removeCertWithPubkey(token: BaseToken, cert: Certificate): Promise<boolean> {
  const { crypto } = token;
  if (!crypto) throw new Error('PKCS11 crypto is not yet initialized');
  try {
    await destroyCertificate(crypto, cert);
    const publicKey = await token.findKeyByCert('public', cert);
    if (publicKey) await crypto.keyStorage.removeItem(publicKey.id);
    else log.warn(`_removeCertWithPubkey():No public key, id = ${cert.id}`);
    token.certificates.delete(cert.id);
    return true;
  } catch (error) {
    log.error(`_removeCertWithPubkey():Caught Exception = ${error}`);
    return false;
  }
}
