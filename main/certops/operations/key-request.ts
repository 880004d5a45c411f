import { randomBytes } from 'node:crypto';
import type { CertProfileRecord } from '../../../common/cert-profile';
import type { TextParameters } from '../../../common/notice';
import type { CsrResult } from '../../../common/token-results';
import type { EnrollAnswer } from '../../../common/web-service';
import { desktop } from '../../../platform/desktop';
import { t } from '../../locales';
import type { BaseToken } from '../../token/base-token';
import type { CertRequestInfo } from '../../token/csr/cert-request-info';
import { removeKeys } from '../../token/ops/keys-in-place';
import { certOpsHooks } from '../certops-hooks';
import { AUTO_OPERATION_TEXTS } from '../operation-texts';
import type { ProfileKeySignAlgo } from '../types';
import { genCsrForEscrow } from './escrow-request';
import { getTokenKeySize } from './key-algorithms';
import { hasKeys, KeyPlace } from './key-place';

const KEY_ID_BYTES = 32;
/** It holds up all other certificates. */
const ANNOUNCEMENT_LIMIT_MS = 600_000;

/** The request for the certificate of a new key. */
export interface KeyRequest {
  /** Gets the certificate. */
  token: BaseToken;
  /** Base64 of the DER. */
  csr: string;
  /** CKA_ID of the key, in hex. Empty where the web service makes the key. */
  keyId: string;
  /** What the web service has said to it, where it was sent before. */
  answer?: EnrollAnswer;
  hasKey(): boolean;
  /** Removes the key, which won't get a certificate. Never throws. */
  discard(): Promise<unknown>;
}

/**
 * Makes the key that the profile asks for. Throws the text for the user.
 *
 * @param purpose id of the profile, or of the web service's record of the certificate that is to be renewed
 */
export async function generateRequest(
  token: BaseToken,
  profile: CertProfileRecord,
  key: ProfileKeySignAlgo,
  purpose: string,
  certRequestInfo?: CertRequestInfo,
): Promise<KeyRequest> {
  if (profile.policy.keyEscrowed) {
    return toRequest(token, profile, needCsr(await genCsrForEscrow(certRequestInfo)), '');
  }
  const { keyType, signAlgo, keyExportable } = key;
  const place = KeyPlace.find(token, profile);
  const keyId = randomBytes(KEY_ID_BYTES).toString('hex');
  const options = {
    keyId,
    ...(certRequestInfo && { certRequestInfo }),
    ...(place && { slot: place.slot }),
  };
  const generate = () =>
    token.generate({
      format: 'PKCS10',
      keyType,
      keySize: getTokenKeySize(key),
      sigAlgo: signAlgo,
      extractable: keyExportable,
      options,
    });
  const answer = await (place ? place.fill(purpose, keyId, generate) : generate());
  const request = toRequest(token, profile, answer.csr, keyId);
  // Some tokens make the key and then don't sign with it.
  if (!answer.success && !place) await request.discard();
  needCsr(answer);
  return request;
}

/** The request for the certificate of a key that was made before. */
export function toRequest(
  token: BaseToken,
  profile: CertProfileRecord,
  csr: string,
  keyId: string,
): KeyRequest {
  const place = KeyPlace.find(token, profile);
  const id = Buffer.from(keyId, 'hex');
  const hasKey = () => (place ? place.hasBegunKey(keyId) : hasKeys(token, id));
  return {
    token,
    csr,
    keyId,
    // The profile may leave the key to the computer by now, which has none for this request.
    hasKey: () => (keyId === '' ? profile.policy.keyEscrowed === true : hasKey()),
    discard: async () => keyId !== '' && (place ? place.empty(keyId) : removeKeys(token, id)),
  };
}

function needCsr({ success, error, csr }: CsrResult): string {
  if (!success) throw new Error(error || t('error.csr-gen.csr-generation-failed'));
  return csr;
}

const KEYCHAIN_TEXTS = {
  enroll: {
    title: 'dialog.keychain-pass.auto-enroll-info',
    message: 'dialog.keychain-pass.auto-enroll-info-msg',
  },
  renew: {
    title: 'dialog.keychain-pass.auto-renew-info',
    message: 'dialog.keychain-pass.auto-renew-info-msg',
  },
} as const;

/** Says why the keychain is about to ask for its password. Throws when nobody is there to read it. */
export async function announceKeychain(type: 'enroll' | 'renew', parameters: TextParameters): Promise<void> {
  const { title, message } = KEYCHAIN_TEXTS[type];
  const answer = await desktop().showMessageBox({
    type: 'info',
    title: t(title),
    message: t(message, parameters),
    icon: certOpsHooks.iconPath,
    limitMs: ANNOUNCEMENT_LIMIT_MS,
  });
  if (answer < 0) throw new Error(t(AUTO_OPERATION_TEXTS[type].timedOut));
}
