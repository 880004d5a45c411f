import { Constructed, Integer, ObjectIdentifier, OctetString } from 'asn1js';
import { v4 as uuidv4 } from 'uuid';
import { KeyTypeStr } from '../../../common/enums';
import { ObjectClass } from '../../../platform/cryptoki/constants';
import type { AttributeTemplate } from '../../../platform/cryptoki/template';
import { Logger } from '../../core/logger';
import { toDer } from '../../pkcs11/keys/der';
import { ECCurve } from '../../pkcs11/keys/ec-curve';
import type { BaseToken } from '../base-token';
import type { ImportKeyRequest } from '../requests';
import { withoutLeadingZeros } from './match-keys';
import {
  childrenOf,
  isCurveField,
  type Pkcs8Key,
  parseMLDSAKey,
  parsePkcs8,
  parseSLHDSAKey,
} from './pkcs8-key';
import { KEY_TYPES } from './unwrap-private-key';
import { isMadeByYubico } from './yubikey-slots';

const log = Logger.getLogger('BaseToken');

/** Hands the parts of the key to a hardware token that unwraps none. False for a key that can't be imported. */
export async function importPrivateKeyDirect(
  token: BaseToken,
  { session, objectId, datab64, isHW }: ImportKeyRequest,
): Promise<boolean> {
  log.info(`importPrivateKeyDirect():isHW = ${isHW}, length = ${datab64.length}`);
  if (!datab64) return false;
  const key = parsePkcs8(datab64);
  if (!isHW) {
    log.error('importPrivateKeyDirect():Not Support SWToken');
    return false;
  }
  const keyType = KEY_TYPES[key.keyType];
  const parts = readParts(key, isMadeByYubico(token.slotInfo));
  if (keyType === undefined || !parts) {
    log.error(`importPrivateKeyDirect():Unsupported private key, algorithm = ${key.oid}`);
    return false;
  }
  const object = session.create({
    class: ObjectClass.PRIVATE_KEY,
    keyType,
    label: `${key.keyType}-PRIVATE-${uuidv4()}`,
    id: objectId,
    token: true,
    ...parts,
  });
  log.info(`importPrivateKeyDirect():object = ${object.handle.toString('hex')}`);
  return true;
}

/** What the template says of the key itself; nothing when the key isn't what its algorithm promises. */
function readParts(key: Pkcs8Key, isYubiKey: boolean): AttributeTemplate | undefined {
  switch (key.keyType) {
    case KeyTypeStr.RSA:
      return withUsages(rsaParts(key, isYubiKey), isYubiKey);
    case KeyTypeStr.ECDSA:
      return withUsages(ecParts(key), isYubiKey);
    case KeyTypeStr.ML_DSA:
    case KeyTypeStr.SLH_DSA: {
      const parts = postQuantumParts(key);
      return parts && { private: true, sensitive: true, sign: true, ...parts };
    }
    case KeyTypeStr.DSA:
    case KeyTypeStr.UNKNOWN:
      return undefined;
  }
}

/** A YubiKey refuses attributes that it doesn't know. */
function withUsages(parts: AttributeTemplate | undefined, isYubiKey: boolean): AttributeTemplate | undefined {
  if (!parts) return undefined;
  return isYubiKey
    ? { sensitive: true, decrypt: true, sign: true, derive: true, ...parts }
    : { private: true, sensitive: true, decrypt: true, unwrap: true, sign: true, derive: true, ...parts };
}

function rsaParts({ content }: Pkcs8Key, isYubiKey: boolean): AttributeTemplate | undefined {
  // A key of more than two primes has one element more, and no token takes it. Numbers go without the sign byte of
  // DER: some devices count it in the key's length, and make no RSA-PSS signatures then.
  const [version, ...numbers] = childrenOf(content).map((block) =>
    block instanceof Integer ? withoutLeadingZeros(block.valueBlock.valueHexView) : undefined,
  );
  const [modulus, publicExponent, privateExponent, prime1, prime2, exp1, exp2, coefficient, ...more] =
    numbers;
  if (!version || !modulus || !publicExponent || !privateExponent) return undefined;
  if (!prime1 || !prime2 || !exp1 || !exp2 || !coefficient || more.length > 0) return undefined;
  if (!isYubiKey) {
    const primes = { prime1, prime2, exp1, exp2, coefficient };
    return { modulus, publicExponent, privateExponent, ...primes };
  }
  // One key in a hundred has a part that is shorter than its primes, and Yubico's library garbles such a key.
  const size = Math.max(prime1.length, prime2.length);
  const pad = (part: Uint8Array) => Buffer.concat([Buffer.alloc(size), part]).subarray(-size);
  return { publicExponent, prime1, prime2, exp1: pad(exp1), exp2: pad(exp2), coefficient: pad(coefficient) };
}

function ecParts({ algorithm, content }: Pkcs8Key): AttributeTemplate | undefined {
  const [, value, ...optional] = childrenOf(content);
  if (!(value instanceof OctetString)) return undefined;
  const field = optional.find(isCurveField);
  // Most writers name the curve in the algorithm identifier alone, as RFC 5915 has it.
  const curve = field instanceof Constructed ? field.valueBlock.value[0] : algorithm.valueBlock.value[1];
  const oid = curve instanceof ObjectIdentifier ? curve.getValue() : '';
  if (!ECCurve.create(ECCurve.getNameByOID(oid)).oid) throw new Error(`Unsupported curve: ${oid}`);
  return { paramsEC: toDer(curve!), value: new Uint8Array(value.valueBlock.valueHexView) };
}

function postQuantumParts(key: Pkcs8Key): AttributeTemplate | undefined {
  try {
    return key.keyType === KeyTypeStr.ML_DSA ? mlDsaParts(key) : slhDsaParts(key);
  } catch (error) {
    log.error(`importPrivateKeyDirect():The key doesn't parse, error = ${error}`);
    return undefined;
  }
}

const SEED_BYTES = 32;

function mlDsaParts(key: Pkcs8Key): AttributeTemplate | undefined {
  const privateKey = parseMLDSAKey(key);
  const value = privateKey.getPrivateKeyValue();
  const seed = privateKey.getSeed();
  const hasSeed = seed?.length === SEED_BYTES;
  if (!hasSeed && value.length === 0) {
    log.error('Invalid ML-DSA private key: neither CKA_SEED nor CKA_VALUE is available');
    return undefined;
  }
  return {
    parameterSet: privateKey.getParameterSet(),
    ...(value.length > 0 && { value }),
    ...(hasSeed && { seed }),
  };
}

function slhDsaParts(key: Pkcs8Key): AttributeTemplate | undefined {
  const privateKey = parseSLHDSAKey(key);
  const value = privateKey.getPrivateKeyValue();
  if (value.length > 0) return { parameterSet: privateKey.getParameterSet(), value };
  log.error('Invalid SLH-DSA private key: CKA_VALUE is not available');
  return undefined;
}
