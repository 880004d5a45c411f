/*
 * Chooses the mechanism for a request's signature, names that signature inside the request, and
 * has the token check it. Signing and verifying both derive their mechanism from the algorithm's
 * name through requestMechanism(), so the two can't drift apart. Verification turns an ECDSA
 * signature back from DER into the token's form first, and every error in it counts as a signature
 * that doesn't match.
 */
import * as asn1js from 'asn1js';
import * as pkijs from 'pkijs';
import { ECCNamedCurves } from '../../../common/algorithm-oids';
import { isPostQuantum } from '../../../common/key-family';
import type { MechanismType } from '../../../platform/cryptoki/mechanism-record';
import type { TokenObject } from '../../../platform/cryptoki/token-object';
import { Logger } from '../../core/logger';
import type { Crypto } from '../../pkcs11/crypto';
import { toDer } from '../../pkcs11/keys/der';
import { MLDSA } from '../../pkcs11/keys/ml-dsa';
import { RSAPSS } from '../../pkcs11/keys/rsa-pss';
import { SLHDSA } from '../../pkcs11/keys/slh-dsa';
import { RsaPssParams } from '../../pkcs11/params';
import {
  getSignatureAlgoOidByName,
  getSignatureAlgoType,
  getSignMechanismByName,
} from '../../pki/signature-algorithms';
import { toSigningInput } from '../ops/signing-input';
import { pqcAlgorithmOid } from './spki';

const log = Logger.getLogger('CSRGenerator');

/** The mechanism that signs a request, and verifies it. */
export function requestMechanism(signAlgo: string): MechanismType {
  const mechanism = getSignMechanismByName(signAlgo);
  // RSA-PSS and the post-quantum families need parameters beside the mechanism. The others, ECDSA
  // among them, go to the token as they were looked up.
  switch (getSignatureAlgoType(mechanism)) {
    case 'RSAPSS':
      return RSAPSS.generateParam(signAlgo, 'RSASSA-PSS') ?? refuse('RSASSA-PSS');
    case 'ML-DSA':
      return pqcMechanism(MLDSA, 'ML-DSA', signAlgo) ?? refuse('ML-DSA');
    case 'SLH-DSA':
      return pqcMechanism(SLHDSA, 'SLH-DSA', signAlgo) ?? refuse('SLH-DSA');
    default:
      return mechanism;
  }
}

/**
 * "HASH-ML-DSA-SHA512" takes generateHashParam() with the family "HASH-ML-DSA", plain "ML-DSA"
 * takes generateParam() with "ML-DSA".
 */
function pqcMechanism(builder: typeof MLDSA | typeof SLHDSA, family: string, signAlgo: string) {
  return signAlgo.toUpperCase().startsWith('HASH-')
    ? builder.generateHashParam(signAlgo, `HASH-${family}`)
    : builder.generateParam(signAlgo, family);
}

/**
 * Throws in place of a missing result, so no request is signed without its parameters. Within
 * verify() the same error ends as false.
 */
function refuse(scheme: string): never {
  throw new Error(`CSRGenerator.generate():Couldn't generate ${scheme} params`);
}

/** What the request says of its signature. */
export function signatureAlgorithm(
  mechanism: MechanismType,
  keyType: string,
  signAlgo: string,
  keySize: string,
): pkijs.AlgorithmIdentifier {
  // The PSS parameters are written from the very mechanism that signs, as a reader can't verify
  // the signature with different ones.
  if (typeof mechanism === 'object' && mechanism.params instanceof RsaPssParams) {
    return pkijs.AlgorithmIdentifier.fromBER(toDer(RSAPSS.toASN1(mechanism.params)));
  }
  // The name of a post-quantum algorithm may lack the parameter set, so its OID needs the key size
  // too.
  const algorithmId = isPostQuantum(keyType)
    ? pqcAlgorithmOid(keyType, signAlgo, keySize)
    : getSignatureAlgoOidByName(signAlgo);
  return new pkijs.AlgorithmIdentifier({ algorithmId });
}

/** Whether the token takes the request's signature for one of this key. */
export function verify(
  request: pkijs.CertificationRequest,
  signAlgo: string,
  publicKey: TokenObject,
  container: Crypto,
): boolean {
  try {
    const [mechanism, signed] = toSigningInput(container, requestMechanism(signAlgo), request.tbsView);
    // No key type is passed in here, so the algorithm's name decides whether the signature has to
    // be converted.
    const isEcdsa = getSignatureAlgoType(getSignMechanismByName(signAlgo)) === 'ECDSA';
    const given = request.signatureValue.valueBlock.valueHexView;
    const signature = isEcdsa ? toRawSignature(given, publicKey) : given;
    return container.session.createVerify(mechanism, publicKey).once(signed, signature);
  } catch (error) {
    log.error(`verify():Caught Exception = ${error}`);
    return false;
  }
}

/** Bytes of r and of s. */
const NUMBER_SIZES = new Map([
  [ECCNamedCurves.P256.oid, 32],
  [ECCNamedCurves.P384.oid, 48],
  [ECCNamedCurves.P521.oid, 66],
]);

/** From an ECDSA-Sig-Value to the form that tokens take: r and s side by side. */
function toRawSignature(der: Uint8Array, publicKey: TokenObject): Buffer {
  const curve = asn1js.fromBER(publicKey.getAttribute('paramsEC')).result;
  const size = curve instanceof asn1js.ObjectIdentifier ? NUMBER_SIZES.get(curve.getValue()) : undefined;
  // The size of r and s follows from the curve alone, so a key on a curve outside the table can't
  // be verified.
  if (!size) throw new Error('Requests are made only for keys on P-256, P-384 and P-521');
  const { result } = asn1js.fromBER(new Uint8Array(der));
  const numbers = result instanceof asn1js.Sequence ? result.valueBlock.value : [];
  // A signature that isn't a DER sequence arrives here as an empty list and is turned down as
  // well.
  if (numbers.length !== 2) throw new Error('An ECDSA signature has two numbers');
  return Buffer.concat(
    numbers.map((number) => {
      if (!(number instanceof asn1js.Integer)) throw new Error('An ECDSA signature has two numbers');
      // DER drops leading zeros, the token's form has a fixed width. On P-256 an r of 31 bytes
      // gives 62 hex digits at most and is padded to 64, which makes 32 bytes again. Without this,
      // s would begin at the wrong place, and an odd number of digits would lose its last one.
      return Buffer.from(
        number
          .toBigInt()
          .toString(16)
          .padStart(2 * size, '0'),
        'hex',
      );
    }),
  );
}
