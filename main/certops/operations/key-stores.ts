import type { CertProfileRecord } from '../../../common/cert-profile';
import { KeyStoreIds, PolicyKSType, YubiKeySlot } from '../../../common/enums';
import { isCertIssuanceSupported } from '../../../common/key-family';
import { Misc } from '../../core/misc';
import { t } from '../../locales';
import type { HksCert } from '../../server/records/hks-cert-manager';
import type { BaseToken } from '../../token/base-token';
import { TokenManager } from '../../token/token-manager';
import { AUTO_OPERATION_TEXTS } from '../operation-texts';
import type { AutoOperationType, NotReady } from '../types';
import { findTokenOfProof } from './renewal-proofs';

/** Where the certificates of a profile may lie. */

const UNESCAPED = { escapeValue: false };

/** Ids of key stores, or `ANY_HARDWARE`, in the order of the profile. */
export function getKSIdsFromProfile(profile: CertProfileRecord): string[] {
  return allowedKeyStores(profile).map((name) => (name === PolicyKSType.OSKS ? systemStore() : name));
}

export function isSoftwareKS(profile: CertProfileRecord): boolean {
  return allowedKeyStores(profile).some((name) => name === PolicyKSType.OSKS || name === PolicyKSType.HVSWKS);
}

export function isTPMKeystore(profile: CertProfileRecord): boolean {
  return allowedKeyStores(profile).includes(PolicyKSType.TPM);
}

/** Some keys can't be made on macOS. Nobody is told of such profiles. */
export function isServedHere(profile: CertProfileRecord, keyStoreIds: readonly string[]): boolean {
  const isMac = Misc.isMac();
  return !(isMac && isTpmAlone(keyStoreIds)) && isCertIssuanceSupported(isMac, profile, keyStoreIds);
}

/** The token of the first key store that has one. */
export function getTargetToken(keyStoreIds: readonly string[]): BaseToken {
  const [token] = keyStoreIds.map(findToken).filter((found) => found !== undefined);
  if (token) return token;
  throw new Error(t('error.no-token-found', { ksIds: keyStoreIds.join(' | '), interpolation: UNESCAPED }));
}

/** Those among which the user may choose. */
export function findAllowedTokens(profile: CertProfileRecord): BaseToken[] {
  const keyStoreIds = getKSIdsFromProfile(profile);
  return TokenManager.getInstance()
    .getTokens()
    .filter((token) => isOfKeyStore(token, keyStoreIds));
}

/** The place for a profile's keys on a YubiKey; other tokens have no places. */
export function getSlot({ id }: BaseToken, { policy }: CertProfileRecord): string | undefined {
  return id.startsWith('YUBIKEY') ? policy.yubikeySlot || YubiKeySlot.Authentication : undefined;
}

/**
 * Another key has taken the place of the certificate's own on a YubiKey, which leaves the certificate. A renewal that was
 * begun still brings another one.
 */
export function hasLostKey({ id, hkwCert }: HksCert): boolean {
  const isAlone = hkwCert?.tokenId.startsWith(KeyStoreIds.YUBIKEY) && !hkwCert.publicKeyId;
  return isAlone === true && !findTokenOfProof(id);
}

/** The token that holds the certificate, as long as the profile allows that one. */
export function findOwnToken(
  { id, thumbprintSha256 }: Pick<HksCert, 'id' | 'thumbprintSha256'>,
  keyStoreIds: readonly string[],
): BaseToken | undefined {
  const holders = TokenManager.getInstance()
    .getTokens()
    .filter(({ certificates }) =>
      [...certificates.values()].some((each) => each.thumbprintSha256 === thumbprintSha256),
    );
  // The store of Windows has a copy of what lies on a card.
  const cards = holders.filter(({ removable }) => removable);
  return [findTokenOfProof(id), ...cards, ...holders].find(
    (token) => token && isOfKeyStore(token, keyStoreIds),
  );
}

/** What keeps a run that the program starts by itself from its token, if anything does. */
export function checkTokenStatus(
  keyStoreIds: readonly string[],
  type: AutoOperationType,
): NotReady | undefined {
  const { keyStoreNotInitialized, tokenNotFound, tpmNotAvailable } = AUTO_OPERATION_TEXTS[type];
  const found = keyStoreIds.filter((id) => {
    const token = findToken(id);
    return token && (id !== KeyStoreIds.TPM || token.status === 'ACTIVE');
  });
  const isUninitialized = (id: string) =>
    id === KeyStoreIds.HVSWKS && findToken(id)?.status === 'UNINITIALIZED';
  if (found.some(isUninitialized)) return { messageId: keyStoreNotInitialized, messageParm: {} };
  if (found.length > 0) return undefined;
  const messageParm = { ksIds: keyStoreIds.join(' | ') };
  if (!isTpmAlone(keyStoreIds)) return { messageId: tokenNotFound, messageParm };
  return Misc.isWin() ? { messageId: tpmNotAvailable, messageParm } : undefined;
}

const isOfKeyStore = ({ keyStoreId, removable }: BaseToken, keyStoreIds: readonly string[]) =>
  keyStoreIds.some((each) => (each === PolicyKSType.ANY_HARDWARE ? removable : each === keyStoreId));

function allowedKeyStores({ name, policy }: CertProfileRecord): string[] {
  const { allowedKeyStores } = policy;
  if (Array.isArray(allowedKeyStores) && allowedKeyStores.length > 0) return allowedKeyStores;
  throw new Error(t('error.profile-no-keystore', { profname: name }));
}

function systemStore(): KeyStoreIds {
  if (Misc.isMac()) return KeyStoreIds.MACOS;
  if (Misc.isWin()) return KeyStoreIds.WINOS;
  throw new Error(t('error.mac-win-supported'));
}

function findToken(keyStoreId: string): BaseToken | undefined {
  const manager = TokenManager.getInstance();
  return keyStoreId === PolicyKSType.ANY_HARDWARE
    ? manager.getTokens().find(({ removable }) => removable)
    : manager.getTokenByKeyStoreId(keyStoreId);
}

const isTpmAlone = (keyStoreIds: readonly string[]) =>
  keyStoreIds.length === 1 && keyStoreIds[0] === KeyStoreIds.TPM;
