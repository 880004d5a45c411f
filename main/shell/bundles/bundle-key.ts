import { createDecipheriv } from 'node:crypto';
import { CertMgmtService } from '../../certops/cert-mgmt-service';
import { Misc } from '../../core/misc';
import { t } from '../../locales';
import type { Certificate } from '../../pki/certificate';
import type { ParsedEnvelopedData, Recipient } from '../../pki/cms-enveloped';
import type { BaseToken } from '../../token/base-token';
import { requireLogin } from '../../token/ops/locked-work';
import { TokenManager } from '../../token/token-manager';

/** The user's own certificate, and the token with its private key. */
export interface KeyHolder {
  token: BaseToken;
  certificate: Certificate;
}

/** What goes wrong once the user's key is found is no fault of the bundle that an own text tells of. */
export async function orUnexpected<T>(work: () => Promise<T>): Promise<T> {
  try {
    return await work();
  } catch (error) {
    const errorReason = Misc.getErrMsg(error);
    throw new Error(t('dialog.smpb.error.unexpected', { errorReason }), { cause: error });
  }
}

export async function findEncryptionCert({ spkiHash }: Certificate): Promise<KeyHolder> {
  const certificate = CertMgmtService.getInstance().getCertBySpkiHash(spkiHash);
  if (!certificate) throw new Error(t('dialog.smpb.error.cert-not-found'));
  const token = TokenManager.getInstance().getToken(certificate.tokenId);
  const findKey = () => token.findKeyByCert('private', certificate);
  const key = await token.withLock(async () => {
    const found = await findKey();
    if (found) return found;
    // Most tokens show their private keys only to a user who has logged in.
    await orUnexpected(() => requireLogin(token, 'decrypt'));
    return findKey();
  });
  if (!key) throw new Error(t('dialog.smpb.error.privkey-not-found'));
  return { token, certificate };
}

export async function decryptContentKey(
  { token, certificate }: KeyHolder,
  { keyEncAlgo, encryptedKey }: Recipient,
): Promise<Buffer> {
  const { oaepHashAlgo = '', mgfHashAlgo = '' } = keyEncAlgo.params;
  if (oaepHashAlgo !== mgfHashAlgo) {
    throw new Error(
      `Mismatch between OAEP hash algorithm (${oaepHashAlgo}) and MGF hash algorithm (${mgfHashAlgo}). Decryption aborted`,
    );
  }
  const datab64 = Misc.hexToBase64(encryptedKey);
  const result = await token.decrypt({
    certId: certificate.id,
    paddingType: keyEncAlgo.type,
    hashAlgo: oaepHashAlgo,
    datab64,
  });
  if (!result.success) throw new Error(result.error);
  return Buffer.from(result.datab64, 'base64');
}

export function decryptContent(
  { contentEncAlgo, encryptedContent }: ParsedEnvelopedData,
  contentKey: Buffer,
): Buffer {
  const iv = Buffer.from(contentEncAlgo.params.iv, 'hex');
  const decipher = createDecipheriv(contentEncAlgo.type, contentKey, iv);
  return Buffer.concat([decipher.update(encryptedContent, 'hex'), decipher.final()]);
}
