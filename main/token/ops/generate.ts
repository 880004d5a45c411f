/*
 * Makes a key pair on a token together with its certificate request, and answers which key and
 * signature kinds a token can handle. Generation runs under the token's lock: login first, then
 * the check for a free id, then keys and request as one unit that stands or falls together.
 * Expected failures come back as text in the result, while the lookup of a mechanism throws.
 */
import { KeyTypeStr } from '../../../common/enums';
import type { CsrResult } from '../../../common/token-results';
import { MechanismEnum } from '../../../platform/cryptoki/constants';
import { Logger } from '../../core/logger';
import { t } from '../../locales';
import { getSignatureAlgoType, getSignMechanismByName } from '../../pki/signature-algorithms';
import type { BaseToken } from '../base-token';
import { CSRGenerator } from '../csr/csr-generator';
import type { GenerateRequest } from '../requests';
import { allOrNothing } from './all-or-nothing';
import { KEY_KINDS, KeyGenerator } from './key-generator';
import { requireLogin, runLocked } from './locked-work';
import { isMadeByYubico } from './yubikey-slots';

const log = Logger.getLogger('BaseToken');

/** A new key pair on the token, and the certificate request for it. */
export async function generate(token: BaseToken, request: GenerateRequest): Promise<CsrResult> {
  const { format, keyType, keySize, sigAlgo, extractable, options } = request;
  const { keyId, slot, strongKeyProtection } = options ?? {};
  // The log gets these fields by name instead of the whole request, so a field added to the
  // options later stays out until it is listed here.
  const shown = { format, keyType, keySize, sigAlgo, extractable, keyId, slot, strongKeyProtection };
  log.info(`generate():${JSON.stringify(shown)}`);
  const { crypto } = token;
  if (!crypto) return { success: false, error: 'Crypto is not found', csr: '' };

  const size = String(keySize);
  // When the work fails there is no value, so the request text falls back to empty, and the
  // success flag below is derived from that.
  const { value: csr = '', error } = await runLocked(token, 'generate', async () => {
    await requireLogin(token, 'generate');
    const isHW = token.keyStoreType === 'HWToken';
    // A wanted id is read as hex, so beef becomes two bytes. Otherwise the token picks one, and
    // the slot may decide it.
    const id = keyId ? Buffer.from(keyId, 'hex') : token.generateObjectId(slot);
    // The places of a YubiKey are there to be taken anew.
    if (!isMadeByYubico(token.slotInfo) && crypto.session.find({ id, token: true }).length > 0) {
      throw new Error(t('error.key-id-taken'));
    }
    const given = { ...options, keyId: id.toString('hex') };
    return allOrNothing(token, id, async () => {
      // The pair exists from here on, so a later throw, also the one for an empty request, must
      // leave through allOrNothing.
      const keys = await KeyGenerator.generate(crypto, keyType, size, extractable, isHW, given);
      const csr = await CSRGenerator.generate(crypto, keyType, keys, sigAlgo, size, isHW, given);
      if (!csr) throw new Error(t('error.csr-gen.csr-generation-failed'));
      return csr;
    });
  });
  return { success: csr !== '', error, csr };
}

/** The CKM_ number; throws for an unknown key type. */
export function getTargetKeyGenMechanism(type: string): number {
  // The lookup is exact: RSA is found, rsa is not.
  const kind = KEY_KINDS.get(type);
  if (!kind) throw new Error(`Unsupported type=${type}`);
  return kind.mechanism;
}

export function isKeyAlgoSupported(token: BaseToken, keyType: string): boolean {
  if (!keyType) return false;
  const algorithms = token.info?.algorithms;
  if (!algorithms) log.debug('isKeyAlgoSupported():Token algorithms are not defined');
  // RSA matches any listed name that contains it; other types need the exact name.
  const isMatch = (name: string) =>
    name === keyType || (keyType === KeyTypeStr.RSA && name.includes(KeyTypeStr.RSA));
  return algorithms?.some(isMatch) ?? false;
}

/** Throws for a name that no algorithm has. */
export function isSignAlgoSupported(token: BaseToken, signAlgo: string): boolean {
  if (!signAlgo) return false;
  const wanted = getSignMechanismByName(signAlgo);
  // Where a token signs only finished digests, the program makes them.
  const plain = getSignatureAlgoType(wanted) === 'ECDSA' ? MechanismEnum.ECDSA : wanted;
  // For ECDSA the bare mechanism is enough: ecdsaWithSha256 passes on a token that lists only
  // CKM_ECDSA.
  return token.mechanism.some(({ type }) => type === wanted || type === plain);
}
