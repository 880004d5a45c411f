import { randomBytes } from 'node:crypto';
import { Sequence } from 'asn1js';
import { v4 as uuidv4 } from 'uuid';
import { KeyTypeStr } from '../../../common/enums';
import { KeyType, MechanismEnum, ObjectClass } from '../../../platform/cryptoki/constants';
import type { Session } from '../../../platform/cryptoki/session';
import type { AttributeTemplate } from '../../../platform/cryptoki/template';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { octetString, toDer } from '../../pkcs11/keys/der';
import type { BaseToken } from '../base-token';
import type { ImportKeyRequest } from '../requests';
import { childrenOf, isCurveField, type Pkcs8Key, parsePkcs8 } from './pkcs8-key';

const log = Logger.getLogger('BaseToken');

const KEY_BYTES = 32;
const IV_BYTES = 16;

/** How tokens number the kinds of keys that the program imports. */
export const KEY_TYPES: Record<KeyTypeStr, KeyType | undefined> = {
  [KeyTypeStr.RSA]: KeyType.RSA,
  [KeyTypeStr.ECDSA]: KeyType.EC,
  [KeyTypeStr.ML_DSA]: KeyType.ML_DSA,
  [KeyTypeStr.SLH_DSA]: KeyType.SLH_DSA,
  [KeyTypeStr.DSA]: undefined,
  [KeyTypeStr.UNKNOWN]: undefined,
};

/**
 * Has the token build the key object itself: the key goes in encrypted, under a key that lives on the token for
 * this one call. False for a kind of key that can't be imported; throws when the token refuses.
 */
export async function importPrivateKey(
  token: BaseToken,
  { session, objectId, datab64, extractable, isHW, strongKeyProtection }: ImportKeyRequest,
): Promise<boolean> {
  log.info(`importPrivateKey():extractable = ${extractable}, isHW = ${isHW}, length = ${datab64.length}`);
  if (!datab64) return false;
  const key = parsePkcs8(datab64);
  const keyType = KEY_TYPES[key.keyType];
  if (keyType === undefined) {
    log.error(`importPrivateKey():Unsupported private key algorithm=${key.oid}`);
    return false;
  }
  const isCipherKey = key.keyType === KeyTypeStr.RSA || key.keyType === KeyTypeStr.ECDSA;
  const template: AttributeTemplate = {
    class: ObjectClass.PRIVATE_KEY,
    keyType,
    label: `${key.keyType}-PRIVATE-${uuidv4()}`,
    id: objectId,
    token: true,
    private: true,
    sensitive: true,
    ...(isCipherKey && { decrypt: true, unwrap: true }),
    sign: true,
    ...(isCipherKey && { derive: true }),
    ...(!isHW && softTokenPolicy(token, extractable, strongKeyProtection)),
  };
  const plain = key.keyType === KeyTypeStr.ECDSA ? withoutInnerCurve(key) : key.der;
  withTemporaryKey(session, (temporaryKey) => {
    const mechanism = { name: MechanismEnum.AES_CBC_PAD, params: randomBytes(IV_BYTES) };
    const wrapped = session.createCipher(mechanism, temporaryKey).once(plain);
    const object = session.unwrapKey(mechanism, temporaryKey, wrapped, template);
    log.info(`importPrivateKey():object = ${object.handle.toString('hex')}`);
  });
  return true;
}

/** Only stores of the program and of the system let the caller say whether the key may leave them. */
export function isExportChosen({ keyStoreType }: BaseToken): boolean {
  return keyStoreType === 'Platform' || keyStoreType === 'SWToken';
}

function softTokenPolicy(
  token: BaseToken,
  extractable: boolean,
  strongKeyProtection: boolean,
): AttributeTemplate {
  if (!isExportChosen(token)) return {};
  if (token.keyStoreType === 'Platform') {
    return { extractable, ...(Misc.isWin() && { alwaysAuth: strongKeyProtection }) };
  }
  return { extractable, ...(extractable && { sensitive: false }) };
}

/** The algorithm identifier names the curve already. */
function withoutInnerCurve({ version, algorithm, content }: Pkcs8Key): Uint8Array {
  const fields = childrenOf(content).filter((field) => !isCurveField(field));
  const privateKey = octetString(toDer(new Sequence({ value: fields })));
  return toDer(new Sequence({ value: [version, algorithm, privateKey] }));
}

type SecretKey = ReturnType<Session['generateKey']>;

/** The key is gone afterwards, also when the work fails: sessions live as long as the program. */
function withTemporaryKey(session: Session, work: (key: SecretKey) => void): void {
  const id = randomBytes(KEY_BYTES);
  const template: AttributeTemplate = {
    id,
    class: ObjectClass.SECRET_KEY,
    keyType: KeyType.AES,
    valueLen: KEY_BYTES,
    encrypt: true,
    decrypt: true,
    wrap: true,
    unwrap: true,
  };
  try {
    work(session.generateKey(MechanismEnum.AES_KEY_GEN, template));
  } finally {
    try {
      for (const key of session.find({ id })) session.destroy(key);
    } catch (error) {
      // The work counts as it ended: a caller that took this for a failure would import the key once more.
      log.warn(`importPrivateKey():The temporary key stays, error = ${error}`);
    }
  }
}
