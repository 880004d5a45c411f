import { AsymmetricKeyAlgorithms } from './algorithm-oids';
import { KeyStoreIds, KeyTypeStr, PolicyKSType } from './enums';
import { PQCAlgorithms } from './pqc-algorithms';

/** What these functions read of a certificate profile. */
interface ProfileAlgorithms {
  x509?: {
    subjectPublicKeyInfo?: { algorithm?: { oid?: string } | null } | null;
    signature?: { name?: string } | null;
  } | null;
}

/** The family of a public-key algorithm. Pre-hash and padding-bound identifiers name no family. */
export function getKeyTypeStrFromOid(oid: string): KeyTypeStr {
  switch (oid) {
    case AsymmetricKeyAlgorithms.RSA.oid:
      return KeyTypeStr.RSA;
    case AsymmetricKeyAlgorithms.ECC.oid:
      return KeyTypeStr.ECDSA;
    case AsymmetricKeyAlgorithms.DSA.oid:
      return KeyTypeStr.DSA;
  }
  if (PQCAlgorithms.isMLDSAOid(oid)) return KeyTypeStr.ML_DSA;
  if (PQCAlgorithms.isSLHDSAOid(oid)) return KeyTypeStr.SLH_DSA;
  return KeyTypeStr.UNKNOWN;
}

export function isPostQuantum(keyType: string | undefined): boolean {
  return keyType === KeyTypeStr.ML_DSA || keyType === KeyTypeStr.SLH_DSA;
}

/** The family behind a key algorithm name as callers of the local API write it. */
export function convertSDKKeyTypeToKeyTypeStr(name: string): KeyTypeStr {
  switch (name) {
    case 'RSASSA-PKCS1-v1_5':
    case 'RSA':
      return KeyTypeStr.RSA;
    case 'ECDSA':
      return KeyTypeStr.ECDSA;
    case 'ML-DSA':
      return KeyTypeStr.ML_DSA;
    case 'SLH-DSA':
      return KeyTypeStr.SLH_DSA;
    default:
      return KeyTypeStr.UNKNOWN;
  }
}

export function getSignFormatFromKeyType(keyType: KeyTypeStr, isPss = false): string {
  switch (keyType) {
    case KeyTypeStr.RSA:
      return isPss ? 'RSASSA-PSS' : 'RSASSA-PKCS1-v1_5';
    case KeyTypeStr.ECDSA:
    case KeyTypeStr.ML_DSA:
    case KeyTypeStr.SLH_DSA:
      return keyType;
    case KeyTypeStr.DSA:
    case KeyTypeStr.UNKNOWN:
      throw new Error(`Unsupported key type: ${keyType}`);
  }
}

/** Whether a certificate profile asks for a post-quantum key or signature. */
export function isPQCProfile(profile: ProfileAlgorithms | null | undefined): boolean {
  const keyType = getKeyTypeStrFromOid(profile?.x509?.subjectPublicKeyInfo?.algorithm?.oid ?? '');
  if (isPostQuantum(keyType)) return true;
  const signature = String(profile?.x509?.signature?.name ?? '').toUpperCase();
  return /(ML|SLH)[-_]DSA/.test(signature);
}

/** The key store of macOS, as the web service and as this program name it. */
const MAC_STORE: readonly string[] = [PolicyKSType.OSKS, KeyStoreIds.MACOS];

/** The key store of macOS holds no post-quantum keys, so a profile bound to it alone can't be served there. */
export function isCertIssuanceSupported(
  isMac: boolean,
  profile?: ProfileAlgorithms | null,
  keyStores?: readonly string[] | null,
): boolean {
  const onlyMacStore = keyStores?.length === 1 && MAC_STORE.includes(keyStores[0]!);
  return !(profile && isMac && onlyMacStore && isPQCProfile(profile));
}
