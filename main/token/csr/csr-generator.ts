/*
 * Builds a certificate request around a token's public key, has the token sign it with the private
 * key, and gives it out only once the token has verified it. The unsigned request is encoded
 * first, then signed, and the signature is put in beside the encoded part. An incomplete key or a
 * failed verification gives undefined, while errors on the way to the signature reach the caller.
 */
import * as asn1js from 'asn1js';
import * as pkijs from 'pkijs';
import { KeyTypeStr } from '../../../common/enums';
import type { TokenObject } from '../../../platform/cryptoki/token-object';
import { Logger } from '../../core/logger';
import type { Crypto } from '../../pkcs11/crypto';
import { toDer } from '../../pkcs11/keys/der';
import { ECSignature } from '../../pkcs11/keys/ec-signature';
import { confirmPin } from '../ops/confirm-pin';
import { toSigningInput } from '../ops/signing-input';
import type { CertRequestInfo } from './cert-request-info';
import { generateCertRequest, generateValue } from './pkcs10';
import { requestMechanism, signatureAlgorithm, verify } from './request-signature';
import { generateSPKI, resolveVariantName } from './spki';

const log = Logger.getLogger('CSRGenerator');

/** Makes the certificate request for a key pair that never leaves its token. */
export class CSRGenerator {
  static readonly generateSPKI = generateSPKI;
  static readonly generateCertRequest = generateCertRequest;
  static readonly generateValue = generateValue;
  static readonly resolveVariantName = resolveVariantName;
  static readonly verify = verify;

  /** Base64 of the DER; nothing when the token gives no whole key or doesn't verify its own signature. */
  static async generate(
    container: Crypto,
    keyType: string,
    { publicKey, privateKey }: { publicKey: TokenObject; privateKey: TokenObject },
    signAlgo: string,
    keySize: string,
    isHW: boolean,
    options: { certRequestInfo?: CertRequestInfo } = {},
  ): Promise<string | undefined> {
    const spki = generateSPKI(keyType, publicKey, signAlgo, keySize);
    if (!spki) {
      log.error('generate():The public key is not complete');
      return undefined;
    }
    const request = generateCertRequest(toDer(spki.toSchema()), options.certRequestInfo);
    const mechanism = requestMechanism(signAlgo);
    request.signatureAlgorithm = signatureAlgorithm(mechanism, keyType, signAlgo, keySize);
    const [signing, signed] = toSigningInput(container, mechanism, request.encoded());

    const signer = container.session.createSign(signing, privateKey);
    // Takes the open signer, so it has to come after createSign and before the signature is asked
    // for.
    if (isHW) await confirmPin(container, privateKey, signer);
    const signature = await signer.onceAsync(signed);
    // The token gives r and s of an ECDSA signature side by side, but a request carries them as a
    // DER sequence. Other signatures go in unchanged.
    const valueHex = new Uint8Array(keyType === KeyTypeStr.ECDSA ? ECSignature.toASN1(signature) : signature);
    request.signatureValue = new asn1js.BitString({ valueHex });

    const der = toDer(request.toSchema(true));
    // Read back from the finished bytes, so the check covers exactly what is handed out. Parsing
    // also fills tbsView, which verify() reads.
    const isGood = verify(pkijs.CertificationRequest.fromBER(der), signAlgo, publicKey, container);
    return isGood ? Buffer.from(der).toString('base64') : undefined;
  }
}
