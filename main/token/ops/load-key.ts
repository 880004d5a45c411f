import type { Certificate } from '../../pki/certificate';
import { id_ExtKeyUsage, id_KeyUsage } from '../../pki/extension-oids';
import type { ExtendedKeyUsage, KeyUsage } from '../../pki/extensions';
import type { BaseToken } from '../base-token';
import type { AttributeMemo, KeyMap } from './match-keys';

const SIGNING_USAGES = ['digitalSignature', 'nonRepudiation', 'keyCertSign', 'cRLSign'] as const;
const ENCRYPTION_USAGES = [
  'keyEncipherment',
  'dataEncipherment',
  'keyAgreement',
  'encipherOnly',
  'decipherOnly',
] as const;
const GENERAL_PURPOSES = ['id-kp-serverAuth', 'id-kp-clientAuth', 'id-kp-emailProtection'];
const SIGNING_PURPOSES = [...GENERAL_PURPOSES, 'id-kp-codeSigning'];

/** Says in the record which keys of the token belong to it, and what the token can do with them. */
export async function loadKey(
  token: BaseToken,
  cert: Certificate,
  logon: boolean,
  keymap: KeyMap,
  memo: AttributeMemo,
): Promise<void> {
  const privateKey = logon ? await token.findKeyByCertEx('private', cert, keymap, memo) : undefined;
  const publicKey = await token.findKeyByCertEx('public', cert, keymap, memo);
  const { signing, encryption } = usesOf(token, cert);
  // All at once: the record may be in use.
  Object.assign(cert, {
    privateKey: privateKey !== undefined,
    privateKeyId: privateKey?.id ?? '',
    publicKeyId: publicKey?.id ?? '',
    extractable: privateKey?.extractable ?? false,
    canSign: privateKey !== undefined && signing,
    canDecrypt: privateKey !== undefined && encryption,
    canVerify: publicKey !== undefined && signing,
    canEncrypt: publicKey !== undefined && encryption,
    canDelete: true,
  });
}

/** What the certificate allows its keys. Without either extension that is everything. */
function usesOf(token: BaseToken, cert: Certificate): { signing: boolean; encryption: boolean } {
  const usage = token.findExtension(cert, id_KeyUsage) as KeyUsage | undefined;
  const extendedUsage = token.findExtension(cert, id_ExtKeyUsage) as ExtendedKeyUsage | undefined;
  if (!usage && !extendedUsage) return { signing: true, encryption: true };
  const purposes = extendedUsage?.keyPurposes ?? [];
  return {
    signing:
      SIGNING_USAGES.some((name) => usage?.[name]) ||
      SIGNING_PURPOSES.some((name) => purposes.includes(name)),
    encryption:
      ENCRYPTION_USAGES.some((name) => usage?.[name]) ||
      GENERAL_PURPOSES.some((name) => purposes.includes(name)),
  };
}
