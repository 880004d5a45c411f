/*
 * Signs and verifies data with the key pair of a listed certificate. A request passes through the
 * certificate lookup, the choice of a mechanism by format and algorithm, and the adaptation of the
 * input to what the token offers. The work on the token runs under its lock, and a failure there
 * comes back as an error text in the result. `sign` ends by calling `verify` with the same
 * request, so a certificate without its public key on the token can't sign.
 */
import type { Result } from '../../../common/result';
import type { DataResult } from '../../../common/token-results';
import type { MechanismType } from '../../../platform/cryptoki/mechanism-record';
import { Logger } from '../../core/logger';
import { Misc } from '../../core/misc';
import { t } from '../../locales';
import { ECSignature } from '../../pkcs11/keys/ec-signature';
import { ECDSA } from '../../pkcs11/keys/ecdsa';
import { MLDSA } from '../../pkcs11/keys/ml-dsa';
import { RSA } from '../../pkcs11/keys/rsa';
import { RSAPSS } from '../../pkcs11/keys/rsa-pss';
import { SLHDSA } from '../../pkcs11/keys/slh-dsa';
import type { BaseToken } from '../base-token';
import type { SignRequest, VerifyRequest } from '../requests';
import { confirmPin } from './confirm-pin';
import { findKeyObject, requireLogin, runLocked } from './locked-work';
import { toSigningInput } from './signing-input';

const log = Logger.getLogger('BaseToken');

type MechanismBuilder = (signAlgo: string, format: string, options?: unknown) => MechanismType | undefined;

/**
 * The names are in upper case because `chooseMechanism` converts the format first:
 * RSASSA-PKCS1-v1_5 is found as RSASSA-PKCS1-V1_5.
 */
const BUILDERS = new Map<string, MechanismBuilder>([
  ['RSASSA-PKCS1-V1_5', RSA.generateParam],
  ['RSASSA-PSS', RSAPSS.generateParam],
  ['ECDSA', ECDSA.generateParam],
  ['ML-DSA', MLDSA.generateParam],
  ['SLH-DSA', SLHDSA.generateParam],
  ['HASH-ML-DSA', MLDSA.generateHashParam],
  ['HASH-SLH-DSA', SLHDSA.generateHashParam],
]);

/** The signature counts only when the certificate's public key verifies it. */
export async function sign(token: BaseToken, request: SignRequest): Promise<DataResult> {
  const { certId, sigAlgo, format, datab64, options } = request;
  log.info(`sign():certId = ${certId}, sigAlgo = ${sigAlgo}, format = ${format}`);
  const failed = (error: string) => ({ success: false, error, datab64: '' });
  const { crypto } = token;
  if (!crypto) return failed('Crypto is not found');
  const certificate = token.certificates.get(certId);
  if (!certificate) return failed(t('error.cert-not-exist'));

  const { value: signature, error } = await runLocked(token, 'sign', async () => {
    const data = Buffer.from(Misc.base64ToUint8Array(datab64));
    // The login precedes the search, because a PKCS#11 token doesn't show private keys to a
    // session without one.
    await requireLogin(token, 'sign');
    const key = await findKeyObject(token, crypto, 'private', certificate);
    const chosen = chooseMechanism('sign', sigAlgo, format, options);
    const [mechanism, input] = toSigningInput(crypto, chosen, data);
    const signer = crypto.session.createSign(mechanism, key);
    // PKCS#11 ties the PIN for a single use to an operation already begun, so this has to stand
    // between creating the signer and signing.
    if (token.keyStoreType === 'HWToken') await confirmPin(crypto, key, signer);
    return signer.onceAsync(input);
  });
  if (!signature) return failed(error);

  // The lock is free again, and `verify` takes it anew. ECDSA is checked as the token gave it.
  const check = await token.verify({ ...request, sigb64: signature.toString('base64') });
  if (!check.success) return failed(t('error.signature-verification-failed'));
  // Tokens give r and s side by side, 64 bytes for P-256; callers get the ASN.1 sequence that
  // openssl reads.
  const given = format.toUpperCase() === 'ECDSA' ? Buffer.from(ECSignature.toASN1(signature)) : signature;
  return { success: true, error: '', datab64: given.toString('base64') };
}

export async function verify(token: BaseToken, request: VerifyRequest): Promise<Result> {
  const { certId, sigAlgo, format, datab64, sigb64, options } = request;
  log.info(`verify():certId = ${certId}, sigAlgo = ${sigAlgo}, format = ${format}`);
  const { crypto } = token;
  if (!crypto) return { success: false, error: 'Crypto is not found' };
  const certificate = token.certificates.get(certId);
  if (!certificate) return { success: false, error: t('error.cert-not-exist') };

  const { value: success = false, error } = await runLocked(token, 'verify', async () => {
    // The signature goes on as it came, so for ECDSA it must be in the token's form, not the ASN.1
    // that `sign` returns.
    const [data, signature] = [datab64, sigb64].map((text) => Buffer.from(text, 'base64'));
    const key = await findKeyObject(token, crypto, 'public', certificate);
    const chosen = chooseMechanism('verify', sigAlgo, format, options);
    const [mechanism, input] = toSigningInput(crypto, chosen, data!);
    return crypto.session.createVerify(mechanism, key).once(input, signature!);
  });
  // A mismatch arrives with an empty error, a failure with its text.
  if (!success) log.error('verify():failure to verify');
  return { success, error };
}

function chooseMechanism(method: string, sigAlgo: string, format: string, options: unknown): MechanismType {
  if (!sigAlgo) throw new Error(t('error.signature-algo-not-found'));
  const build = BUILDERS.get(format.toUpperCase());
  if (!build) log.error(`${method}():Unknown Format = ${format}`);
  // An unknown format leaves `build` undefined, and a builder may return undefined for an
  // algorithm it doesn't serve; both end in the same error.
  const mechanism = build?.(sigAlgo, format, options);
  if (!mechanism) throw new Error(t('error.signer-creation-failed'));
  log.info(`${method}():mechanism = ${typeof mechanism === 'object' ? mechanism.name : mechanism}`);
  return mechanism;
}
