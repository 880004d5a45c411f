import { createHash, randomBytes, verify, X509Certificate } from 'node:crypto';
import { KeyTypeStr } from '../../../common/enums';
import { MechanismEnum, ObjectClass } from '../../../platform/cryptoki/constants';
import type { Session } from '../../../platform/cryptoki/session';
import type { TokenObject } from '../../../platform/cryptoki/token-object';
import { currentCaller } from '../../core/caller';
import { Logger } from '../../core/logger';
import { t } from '../../locales';
import type { Crypto } from '../../pkcs11/crypto';
import type { Certificate } from '../../pki/certificate';
import type { BaseToken } from '../base-token';
import { assertSameCard } from '../same-card';
import { runLocked } from './locked-work';
import { toSigningInput } from './signing-input';

const log = Logger.getLogger('BaseToken');

const PROOF_BYTES = 32;

/** The keys with this CKA_ID. Not every login shows the private ones. */
export function findKeys(session: Session, id: Uint8Array): TokenObject[] {
  return [ObjectClass.PRIVATE_KEY, ObjectClass.PUBLIC_KEY].flatMap((type) => [
    ...session.find({ class: type, id }),
  ]);
}

/** Removes the keys with this CKA_ID. Never throws: false where the token refuses. */
export async function removeKeys(token: BaseToken, id: Uint8Array, isMeant = () => true): Promise<boolean> {
  const { error } = await runLocked(token, 'removeKeys', async () => {
    const { session } = needCrypto(token);
    assertSameCard(token);
    if (!isMeant()) return;
    for (const key of findKeys(session, id)) session.destroy(key);
  });
  return error === '';
}

export function needCrypto({ crypto }: BaseToken): Crypto {
  if (!crypto) throw new Error('Session is not available');
  return crypto;
}

/** What tells the key in a YubiKey's place from any other, whoever is logged in. Empty for a free place. */
export function readPlace(session: Session, place: Uint8Array): string {
  const keys = findKeys(session, place);
  if (keys.length === 0) return '';
  const hash = createHash('sha256');
  for (const key of keys.filter((each) => each.class === ObjectClass.PUBLIC_KEY)) {
    const { modulus, pointEC } = key.tryGetAttributes(['modulus', 'pointEC']);
    for (const value of [modulus, pointEC]) if (value) hash.update(value);
  }
  return hash.digest('hex');
}

/**
 * Comes right before a new key takes its place on a YubiKey. Whoever has looked whether the place may be taken then
 * waits for the user, the web service and the token, while he may make a key of his own there.
 */
export function assertReplaceable(session: Session, place: Uint8Array): void {
  const { replaceable } = currentCaller();
  if (replaceable === undefined) return;
  if (!['', replaceable].includes(readPlace(session, place))) throw new Error(t('error.not-allowed'));
}

/**
 * Whether the certificate's own key lies beside it. Yubico's library makes up the public key from the certificate, so only
 * a signature tells. A key that wants the PIN each time gives none here, and counts as missing.
 */
export async function hasKeyInPlace(
  token: BaseToken,
  place: Uint8Array,
  { keyType, pem }: Certificate,
): Promise<boolean> {
  try {
    const crypto = needCrypto(token);
    const [key] = crypto.session.find({ class: ObjectClass.PRIVATE_KEY, id: place });
    if (!key) return false;
    const data = randomBytes(PROOF_BYTES);
    const wanted = keyType === KeyTypeStr.RSA ? MechanismEnum.SHA256_RSA_PKCS : MechanismEnum.ECDSA_SHA256;
    const [mechanism, input] = toSigningInput(crypto, wanted, data);
    const signature = await crypto.session.createSign(mechanism, key).onceAsync(input);
    const { publicKey } = new X509Certificate(Buffer.from(pem, 'base64'));
    return verify('sha256', data, { key: publicKey, dsaEncoding: 'ieee-p1363' }, signature);
  } catch (error) {
    log.warn(`hasKeyInPlace():The key doesn't sign, error = ${error}`);
    return false;
  }
}
