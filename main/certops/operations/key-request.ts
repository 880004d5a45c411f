import { randomBytes } from 'node:crypto';
import type { CertProfileRecord } from '../../../common/cert-profile';
import type { TextParameters } from '../../../common/notice';
import { desktop } from '../../../platform/desktop';
import { t } from '../../locales';
import type { BaseToken } from '../../token/base-token';
import type { CertRequestInfo } from '../../token/csr/cert-request-info';
import { certOpsHooks } from '../certops-hooks';
import type { ProfileKeySignAlgo } from '../types';
import { genCsrForEscrow } from './escrow-request';
import { getTokenKeySize } from './key-algorithms';
import { getSlot } from './key-stores';

const KEY_ID_BYTES = 32;

/**
 * Makes the key that the profile asks for, and the request for its certificate in base64. Throws the text for the
 * user.
 */
export async function generateRequest(
  token: BaseToken,
  profile: CertProfileRecord,
  key: ProfileKeySignAlgo,
  certRequestInfo?: CertRequestInfo,
): Promise<string> {
  const { success, error, csr } = profile.policy.keyEscrowed
    ? await genCsrForEscrow(certRequestInfo)
    : await generateOnToken(token, profile, key, certRequestInfo);
  if (!success) throw new Error(error || t('error.csr-gen.csr-generation-failed'));
  return csr;
}

function generateOnToken(
  token: BaseToken,
  profile: CertProfileRecord,
  key: ProfileKeySignAlgo,
  certRequestInfo: CertRequestInfo | undefined,
) {
  const { keyType, signAlgo, keyExportable } = key;
  const keyId = randomBytes(KEY_ID_BYTES).toString('hex');
  const slot = getSlot(token, profile);
  const options = { keyId, ...(certRequestInfo && { certRequestInfo }), ...(slot && { slot }) };
  return token.generate('PKCS10', keyType, getTokenKeySize(key), signAlgo, keyExportable, options);
}

/** Says why the keychain is about to ask for its password. */
export async function announceKeychain(type: 'enroll' | 'renew', parameters: TextParameters): Promise<void> {
  await desktop().showMessageBox({
    type: 'info',
    title: t(`dialog.keychain-pass.auto-${type}-info`),
    message: t(`dialog.keychain-pass.auto-${type}-info-msg`, parameters),
    icon: certOpsHooks.iconPath,
  });
}
