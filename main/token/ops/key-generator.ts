import { randomBytes } from 'node:crypto';
import { KeyTypeStr } from '../../../common/enums';
import { isPostQuantum } from '../../../common/key-family';
import type { GenerateOptions } from '../../../common/token-results';
import { MechanismEnum } from '../../../platform/cryptoki/constants';
import type { KeyPairObjects } from '../../../platform/cryptoki/session';
import type { AttributeTemplate } from '../../../platform/cryptoki/template';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import type { Crypto } from '../../pkcs11/crypto';
import { ECDSA } from '../../pkcs11/keys/ecdsa';
import { MLDSA } from '../../pkcs11/keys/ml-dsa';
import { RSA } from '../../pkcs11/keys/rsa';
import { SLHDSA } from '../../pkcs11/keys/slh-dsa';
import { assertReplaceable } from './keys-in-place';
import { isMadeByYubico, yubiKeyObjectId } from './yubikey-slots';

const log = Logger.getLogger('KeyGenerator');

const KEY_ID_BYTES = 32;

interface Templates {
  pubTemplate: AttributeTemplate;
  prvTemplate: AttributeTemplate;
}

interface KeyKind {
  mechanism: MechanismEnum;
  getTemplates(keyId: string, keySize: string): Templates;
}

const { RSA_PKCS_KEY_PAIR_GEN, EC_KEY_PAIR_GEN, ML_DSA_KEY_PAIR_GEN, SLH_DSA_KEY_PAIR_GEN } = MechanismEnum;

/** The kinds of keys that the program makes. */
const KINDS: Record<KeyTypeStr, KeyKind | undefined> = {
  [KeyTypeStr.RSA]: { mechanism: RSA_PKCS_KEY_PAIR_GEN, getTemplates: RSA.getTemplateForKeyGen },
  [KeyTypeStr.ECDSA]: { mechanism: EC_KEY_PAIR_GEN, getTemplates: ECDSA.getTemplateForKeyGen },
  [KeyTypeStr.ML_DSA]: { mechanism: ML_DSA_KEY_PAIR_GEN, getTemplates: MLDSA.getTemplateForKeyGen },
  [KeyTypeStr.SLH_DSA]: { mechanism: SLH_DSA_KEY_PAIR_GEN, getTemplates: SLHDSA.getTemplateForKeyGen },
  [KeyTypeStr.DSA]: undefined,
  [KeyTypeStr.UNKNOWN]: undefined,
};

/** By the name that a caller gives. */
export const KEY_KINDS: ReadonlyMap<string, KeyKind | undefined> = new Map(Object.entries(KINDS));

export class KeyGenerator {
  /** A new key pair that stays on the token. */
  static async generate(
    container: Crypto,
    keyType: string,
    keySize: string,
    extractable: boolean,
    isHW: boolean,
    options: GenerateOptions = {},
  ): Promise<KeyPairObjects> {
    log.debug(`generate():keyType = ${keyType}, keySize = ${keySize}, isHW = ${isHW}`);
    try {
      const kind = KEY_KINDS.get(keyType);
      if (!kind) throw new Error(`Unknown KeyType=${keyType}`);
      const keyId = options.keyId || randomBytes(KEY_ID_BYTES).toString('hex');
      const templates = kind.getTemplates(keyId, keySize);
      const { pubTemplate, prvTemplate } = isHW
        ? forHardware(templates, container, keyType, options.slot)
        : forSoftware(templates, container.token.label, extractable, options.strongKeyProtection ?? false);
      log.debug(`generate():public = ${toText(pubTemplate)}, private = ${toText(prvTemplate)}`);
      const pair = await container.session.generateKeyPairAsync(kind.mechanism, pubTemplate, prvTemplate);
      log.debug(`generate():keys = ${JSON.stringify(pair)}`);
      return pair;
    } catch (error) {
      log.error(`generate():Caught Exception = ${error}`);
      throw error;
    }
  }
}

/** Only the stores of the program and of the system let the caller say whether the key may leave them. */
function forSoftware(
  { pubTemplate, prvTemplate }: Templates,
  label: string,
  extractable: boolean,
  strongKeyProtection: boolean,
): Templates {
  const added: AttributeTemplate = {};
  if (label === 'Halvern Vaultline' && (Misc.isMac() || Misc.isWin())) {
    added.extractable = extractable;
    if (extractable) added.sensitive = false;
  } else if (label === 'MacOS Crypto' && Misc.isMac()) {
    added.extractable = extractable;
  } else if (label === 'Windows CryptoAPI' && Misc.isWin()) {
    added.extractable = extractable;
    added.alwaysAuth = strongKeyProtection;
  }
  return { pubTemplate, prvTemplate: { ...prvTemplate, ...added } };
}

function forHardware(
  { pubTemplate, prvTemplate }: Templates,
  container: Crypto,
  keyType: string,
  slot: string | undefined,
): Templates {
  if (isMadeByYubico(container.slot)) {
    if (!slot) throw new Error('Slot Option is required for YubiKey');
    const id = yubiKeyObjectId(slot);
    assertReplaceable(container.session, id);
    return { pubTemplate: { ...pubTemplate, id }, prvTemplate: { ...prvTemplate, id } };
  }
  // Post-quantum signature keys can't wrap.
  if (isPostQuantum(keyType)) return { pubTemplate, prvTemplate };
  return { pubTemplate: { ...pubTemplate, wrap: true }, prvTemplate: { ...prvTemplate, unwrap: true } };
}

function toText(template: AttributeTemplate): string {
  return JSON.stringify(template, (_name, value) =>
    value instanceof Uint8Array ? Buffer.from(value).toString('hex') : value,
  );
}
